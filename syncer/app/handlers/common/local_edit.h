#ifndef SYNCER_APP_HANDLERS_COMMON_LOCAL_EDIT_H_
#define SYNCER_APP_HANDLERS_COMMON_LOCAL_EDIT_H_

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

class Changes;
class Storage;

// What every editing handler begins with. It holds the store's lock for as long as it lives, so no
// other edit and no push comes between its reads and its writes. It owns one copy of each record
// that it hands out, and writes nothing once a read has failed.
//
// Make it before taking the Handlers' own lock, and never keep it across a call to the service.
// What it inherits reads the store, and so sees an edit only after Commit.
class LocalEdit : public ReplicaReader {
 public:
  LocalEdit(Database* database, Changes* changes);

  // The copy to edit, the same under the temporary and the real id. Null where none is stored.
  template <typename Record>
  Record* Read(const std::string& id, TempIds temp_ids = TempIds::kFollow) {
    const std::string stored_id = temp_ids == TempIds::kFollow ? RealId(id) : id;
    const auto known = records_.find(stored_id);
    if (known != records_.end()) return dynamic_cast<Record*>(known->second.get());
    std::optional<Record> record = Get<Record>(stored_id, TempIds::kDontFollow);
    // Under a damaged id the edit would be written over another record.
    if (!record || record->id() != stored_id) return nullptr;
    return Own(std::make_unique<Record>(std::move(*record)));
  }

  // The copies of all records in a stored list.
  template <typename Record>
  std::vector<Record*> ReadList(const std::string& list_id) {
    std::vector<Record*> records;
    for (const std::string& id : Ids(list_id)) {
      if (Record* const record = Read<Record>(id)) records.push_back(record);
    }
    return records;
  }

  // The next three put a record on the list to write, behind the others unless it is there already.

  // Takes a new record, whose id is set. Null, for a maker's refusal, gives null.
  template <typename Record>
  Record* Add(std::unique_ptr<Record> record) {
    if (record == nullptr) return nullptr;
    Put(record.get());
    return Own(std::move(record));
  }

  // Marks a field for upload.
  template <typename Record>
  void Mark(Record* record, int field_number) {
    record->add_dirty(field_number);
    Put(record);
  }

  // For a change without a mark, or to fix a record's place in the list.
  void Put(const Object* record);

  // Writes the list in one batch, and empties it. The edit may go on with its copies.
  [[nodiscard]] bool Commit();

 private:
  template <typename Record>
  Record* Own(std::unique_ptr<Record> record) {
    Record* const owned = record.get();
    records_.emplace(owned->id(), std::move(record));
    return owned;
  }

  Storage* const storage_;
  Changes* const changes_;
  const Lock lock_;
  std::multimap<std::string, std::unique_ptr<Object>> records_;  // by id
  std::vector<const Object*> to_write_;
  std::set<const Object*> listed_;
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_LOCAL_EDIT_H_
