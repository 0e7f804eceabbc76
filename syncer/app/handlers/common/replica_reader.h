#ifndef SYNCER_APP_HANDLERS_COMMON_REPLICA_READER_H_
#define SYNCER_APP_HANDLERS_COMMON_REPLICA_READER_H_

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/object.h"
#include "syncer/core/store/index_store.h"

namespace syncer {

class Database;

// Whether a temporary id that was replaced still finds its record.
enum class TempIds { kFollow, kDontFollow };

// Reads the replica for one call of the user interface, whose ids may be anything: an id of another
// kind than the one asked for names no record. A read that fails gives nothing too, but is
// remembered: ask ok() before telling anybody that something is absent. It takes no lock.
class ReplicaReader {
 public:
  explicit ReplicaReader(const Database* database) : database_(database) {}

  // Whether no read has failed so far.
  bool ok() const { return ok_; }

  // The id that replaced a temporary one; any other as it is. Use it for every id of a request that
  // goes into a record, into a list's name or into a comparison.
  std::string RealId(std::string id);

  template <typename Record>
  std::optional<Record> Get(const std::string& id, TempIds temp_ids = TempIds::kFollow) {
    std::optional<Record> record(std::in_place);
    if (!ReadInto(id, temp_ids, &*record)) record.reset();
    return record;
  }

  // The ids of a stored list, until visit returns false.
  void WalkIds(const std::string& list_id, ListEnd from,
               const std::function<bool(const std::string& id)>& visit);
  std::vector<std::string> Ids(const std::string& list_id);

  // The records of a stored list, until visit returns false. Skips those that aren't stored.
  template <typename Record>
  void Walk(const std::string& list_id, ListEnd from,
            const std::function<bool(Record& record)>& visit) {
    WalkIds(list_id, from, [&](const std::string& id) {
      std::optional<Record> record = Get<Record>(id);
      return !record || visit(*record);
    });
  }

  template <typename Record>
  std::vector<Record> GetList(const std::string& list_id) {
    std::vector<Record> records;
    Walk<Record>(list_id, ListEnd::kFirst, [&](Record& record) {
      records.push_back(std::move(record));
      return true;
    });
    return records;
  }

  // The first record of a stored list that matches.
  template <typename Record>
  std::optional<Record> Find(const std::string& list_id, ListEnd from,
                             const std::function<bool(const Record& record)>& matches) {
    std::optional<Record> found;
    Walk<Record>(list_id, from, [&](Record& record) {
      if (matches(record)) found = std::move(record);
      return !found;
    });
    return found;
  }

 private:
  bool ReadInto(const std::string& id, TempIds temp_ids, Object* record);

  const Database* const database_;
  bool ok_ = true;
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_REPLICA_READER_H_
