/*
 * Walks the marks of unsent work, which lie under one key prefix for objects and another for
 * chunks of cells, and moves marked children over to a parent's new id. The walks read only keys.
 * The rewrite builds on the walk over objects and puts its changes into the caller's batch, so
 * they take effect when the caller writes it.
 */
#include <google/protobuf/message.h>

#include "syncer/core/id.h"
#include "syncer/core/keys.h"
#include "syncer/core/records.h"
#include "syncer/core/storage.h"
#include "syncer/core/type.h"

namespace syncer {
namespace {

// Replaces the field's value where it is the old one.
bool ReplaceValue(Object* object, const std::string& field_name, const std::string& old_value,
                  const std::string& new_value) {
  using google::protobuf::FieldDescriptor;
  const FieldDescriptor* const field = object->GetDescriptor()->FindFieldByName(field_name);
  // A name that the type lacks is no error, so one list of names can serve several types. Type and
  // repetition are checked first because GetString accepts only a single string field.
  if (field == nullptr || field->is_repeated() ||
      field->cpp_type() != FieldDescriptor::CPPTYPE_STRING ||
      object->GetReflection()->GetString(*object, field) != old_value) {
    return false;
  }
  object->GetReflection()->SetString(object, field, new_value);
  return true;
}

}  // namespace

// The id is a view that owns no bytes, so a visitor that keeps it must copy it.
void Storage::ForEachDirtyId(const std::function<void(const leveldb::Slice& id)>& visit) const {
  ScanPrefix(db_, kDirtyPrefix, [&](const leveldb::Slice& id, const leveldb::Slice&) {
    visit(id);
    return true;
  });
}

void Storage::ForEachDirtyChunk(
    const std::function<void(const leveldb::Slice& thread_id, const leveldb::Slice& row_id)>& visit)
    const {
  ScanPrefix(db_, kDirtyChunkPrefix, [&](const leveldb::Slice& rest, const leveldb::Slice&) {
    // A key that is the bare prefix has no ids to split.
    if (rest.empty()) return true;
    const ChunkIds ids = SplitChunkKey(rest);
    visit(ids.thread_id, ids.row_id);
    return true;
  });
}

void Storage::RepointDirtyChildren(leveldb::WriteBatch* batch, const std::string& old_id,
                                   const std::string& new_id,
                                   const std::set<proto::id::Type>& types,
                                   const std::vector<std::string>& field_names) {
  ForEachDirtyId([&](const leveldb::Slice& id) {
    // Children made here, like the parent. The parent itself is marked until the batch is written:
    // putting it again would bring it back under its old id.
    if (!(ID::IsTempId(id) || ID::IsNewSectionId(id)) || id == old_id) return;
    if (!types.contains(ID::Type(id))) return;
    const std::unique_ptr<Object> child = Type::Get(id)->NewMessage();
    if (child == nullptr || !Read(id, child.get(), false)) return;
    bool changed = false;
    for (const std::string& name : field_names) {
      // Every name is tried, even after a match: a child may name the old parent in two fields,
      // and both must change before its one update below.
      if (ReplaceValue(child.get(), name, old_id, new_id)) changed = true;
    }
    if (changed) UpdateDirtyObject(id, *child, batch);
  });
}

}  // namespace syncer
