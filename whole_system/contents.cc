/*
 * Brings stored replicas and payloads into one form, so that they can be walked and compared
 * alike. ReadReplica gathers the objects and document rows of a database into a payload, and
 * ForEachRecord visits such a payload just as it does one from the service. Difference then
 * compares texts that callers made from the records.
 */
#include "whole_system/contents.h"

#include <leveldb/db.h>

#include "syncer/core/base/log.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {

// The qualified call runs Type's own id, even where a subclass overrides it.
std::string IdOf(const Object& object) { return Type::Get(object)->Type::id(object); }

std::string RootOf(const Object& object) {
  const auto* const section = dynamic_cast<const Section*>(&object);
  return section != nullptr ? section->thread_id() : Type::Get(object)->root_id(object);
}

void ForEachRecord(const Payload& payload, const std::function<void(const Object&)>& visit) {
  ForEachObject(payload, [&](const std::string& id, const Type&, const Object& object) {
    if (!id.empty()) visit(object);  // a load answers what isn't stored with an empty record
    return true;
  });
  for (const auto& group : payload.document_cell_sections()) {
    // A copy, because the thread id stands on the group and RootOf needs it on the cell itself.
    for (Section cell : group.cell_sections()) {
      cell.set_thread_id(group.thread_id());
      visit(cell);
    }
  }
}

Payload ReadReplica(leveldb::DB* db) {
  Payload payload;
  const auto add_object = [&](const leveldb::Slice& type_and_id, const leveldb::Slice& value) {
    // Two characters for the type stand before the id.
    const std::string id = type_and_id.ToString().substr(2);
    CHECK(ParseRecord(id, value, AddObjectForId(&payload, id)));
    return true;
  };
  const auto add_row = [&](const leveldb::Slice& key, const leveldb::Slice& value) {
    CellChunk chunk;
    CHECK(ParseRecord(key, value, &chunk));
    // Each stored row becomes a group of its own, even when several belong to one document.
    Payload::DocumentCellSections* const group = payload.add_document_cell_sections();
    group->set_thread_id(chunk.thread_id());
    group->set_document_id(chunk.document_id());
    for (const auto& cell : chunk.rows(0).cells())
      *group->add_cell_sections() = cell.cell_section();
    return true;
  };
  CHECK(ScanPrefix(db, kObjectPrefix, add_object).ok());
  CHECK(ScanPrefix(db, kChunkPrefix, add_row).ok());
  return payload;
}

// With a=1, b=2 against b=3, c=4 it reports 1 as extra, 2 where 3 was expected, and 4 as missing.
// Equal maps give an empty text.
std::string Difference(const Texts& actual, const Texts& expected) {
  std::string lines;
  for (const auto& [name, text] : actual) {
    const auto other = expected.find(name);
    if (other == expected.end()) {
      lines += "\nextra:    " + text;
    } else if (other->second != text) {
      lines += "\nactual:   " + text + "\nexpected: " + other->second;
    }
  }
  for (const auto& [name, text] : expected) {
    if (!actual.contains(name)) lines += "\nmissing:  " + text;
  }
  return lines;
}

}  // namespace syncer::testing
