#include <google/protobuf/message.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// Replaces the field's value where it is the old one.
bool ReplaceValue(Object* object, const std::string& field_name, const std::string& old_value,
                  const std::string& new_value) {
  const FieldDescriptor* const field = object->GetDescriptor()->FindFieldByName(field_name);
  if (field == nullptr || field->is_repeated() ||
      field->cpp_type() != FieldDescriptor::CPPTYPE_STRING ||
      object->GetReflection()->GetString(*object, field) != old_value) {
    return false;
  }
  object->GetReflection()->SetString(object, field, new_value);
  return true;
}

// Collects the temporary ids that the record names, at any depth.
void FindTempIds(const Object& record, std::set<std::string>* ids) {
  const google::protobuf::Reflection* const reflection = record.GetReflection();
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(record, &fields);
  for (const FieldDescriptor* const field : fields) {
    const int count = field->is_repeated() ? reflection->FieldSize(record, field) : 1;
    for (int i = 0; i < count; ++i) {
      if (field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE) {
        FindTempIds(field->is_repeated() ? reflection->GetRepeatedMessage(record, field, i)
                                         : reflection->GetMessage(record, field),
                    ids);
      } else if (field->cpp_type() == FieldDescriptor::CPPTYPE_STRING) {
        const std::string text = field->is_repeated()
                                     ? reflection->GetRepeatedString(record, field, i)
                                     : reflection->GetString(record, field);
        if (ID::IsTempId(text)) ids->insert(text);
      }
    }
  }
}

}  // namespace

bool Storage::ForEachDirtyId(const std::function<void(const leveldb::Slice& id)>& visit) const {
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyPrefix, [&](const leveldb::Slice& id, const leveldb::Slice&) {
        visit(id);
        return true;
      });
  return status.ok();
}

bool Storage::ForEachDirtyChunk(
    const std::function<void(const leveldb::Slice& thread_id, const leveldb::Slice& row_id)>& visit)
    const {
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyChunkPrefix, [&](const leveldb::Slice& rest, const leveldb::Slice&) {
        if (rest.empty()) return true;
        const ChunkIds ids = SplitChunkKey(rest);
        visit(ids.thread_id, ids.row_id);
        return true;
      });
  return status.ok();
}

bool Storage::FindUnsentChildren(std::multimap<std::string, std::string>* children) const {
  bool all_read = true;
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyPrefix, [&](const leveldb::Slice& id, const leveldb::Slice&) {
        if (!ID::IsTempId(id) && !ID::IsNewSectionId(id)) return true;
        const std::unique_ptr<Object> child = Type::Get(id)->NewMessage();
        if (child == nullptr) return true;
        bool is_stored = false;
        all_read = TryRead(id, child.get(), &is_stored);
        std::set<std::string> named_ids;
        FindTempIds(*child, &named_ids);
        for (const std::string& named_id : named_ids) children->emplace(named_id, id.ToString());
        return all_read;
      });
  return status.ok() && all_read;
}

bool Storage::UpdateUnsentChildren(leveldb::WriteBatch* batch, const std::string& parent_id,
                                   const std::set<proto::id::Type>& types,
                                   const std::function<bool(Object* child)>& update) {
  CHECK(write_state_ != nullptr);
  if (!write_state_->unsent_children_) {
    // All at once: an upload may give thousands of parents their real ids.
    std::multimap<std::string, std::string> children;
    if (!FindUnsentChildren(&children)) return false;
    write_state_->unsent_children_ = std::move(children);
  }
  const auto [begin, end] = write_state_->unsent_children_->equal_range(parent_id);
  for (auto entry = begin; entry != end; ++entry) {
    const std::string& id = entry->second;
    // The parent itself is marked until the batch is written: putting it again would bring it back
    // under its old id.
    if (id == parent_id || !types.contains(ID::Type(id))) continue;
    const std::unique_ptr<Object> child = Type::Get(id)->NewMessage();
    bool is_stored = false;
    if (!TryRead(id, child.get(), &is_stored)) return false;
    if (is_stored && update(child.get())) UpdateDirtyObject(id, *child, batch);
  }
  return true;
}

bool Storage::RepointDirtyChildren(leveldb::WriteBatch* batch, const std::string& old_id,
                                   const std::string& new_id,
                                   const std::set<proto::id::Type>& types,
                                   const std::vector<std::string>& field_names) {
  return UpdateUnsentChildren(batch, old_id, types, [&](Object* child) {
    bool changed = false;
    for (const std::string& name : field_names) {
      if (ReplaceValue(child, name, old_id, new_id)) changed = true;
    }
    return changed;
  });
}

}  // namespace syncer
