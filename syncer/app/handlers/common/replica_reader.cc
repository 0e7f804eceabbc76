#include "syncer/app/handlers/common/replica_reader.h"

#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {

std::string ReplicaReader::RealId(std::string id) {
  if (!database_->storage()->ResolveId(&id).ok()) ok_ = false;
  return id;
}

bool ReplicaReader::ReadInto(const std::string& id, TempIds temp_ids, Object* record) {
  if (!FitsId(id, *record)) return false;  // the store would log each empty id
  const leveldb::Status status =
      database_->storage()->ReadStatus(id, record, temp_ids == TempIds::kFollow);
  if (!status.ok() && !status.IsNotFound()) {
    LOG(ERROR) << "SYNCER Cannot read " << id << ": " << status.ToString();
    ok_ = false;
  }
  return status.ok();
}

void ReplicaReader::WalkIds(const std::string& list_id, ListEnd from,
                            const std::function<bool(const std::string& id)>& visit) {
  if (!database_->index_store()->Walk(list_id, from, visit)) ok_ = false;
}

std::vector<std::string> ReplicaReader::Ids(const std::string& list_id) {
  std::vector<std::string> ids;
  WalkIds(list_id, ListEnd::kFirst, [&](const std::string& id) {
    ids.push_back(id);
    return true;
  });
  return ids;
}

}  // namespace syncer
