#ifndef SYNCER_CORE_STORE_CHANGES_H_
#define SYNCER_CORE_STORE_CHANGES_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/object.h"

namespace syncer {

class Type;

// What one step of the engine changed: a batch written, a response applied, a handler call.
// Everything the step touches records into it; nothing is ever taken out. It belongs to the step's
// thread.
class Changes {
 public:
  using Source = syncer::Source_Type;

  // Which recorded objects travel along as copies.
  enum class CachePolicy {
    kStartupTypes = 0,    // those of the start-up types, and unsent edits
    kAllButSections = 1,  // all but sections without unsent edits
    kAll = 2,
  };

  // The user interface tells two kinds of steps apart, by the numbers of these sources.
  static constexpr Source kLocalStep = syncer::Source::CHECKSUM;
  static constexpr Source kServiceAnswer = syncer::Source::PARTIAL;

  explicit Changes(Source source);

  // Records a stored object. A second write of it in the same step refreshes the copy.
  // update_lists also reports the lists that hold the object. Cells go through AddCellRow.
  void AddObject(const Type& type, const Object& object, bool update_lists);
  void AddCellRow(const std::string& document_id, const std::string& container_id,
                  const std::string& row_id);

  // The list changed at the object; in place when the object stayed where it was.
  void AddIndexId(const std::string& index_id, const std::string& id, bool in_place);
  void SetIndexNotInPlace(const std::string& index_id);

  // The service gave a temporary id, or a list named after one, its real id.
  void AddTempId(const std::string& temp_id, const std::string& real_id);
  void AddIndexTempId(const std::string& temp_id, const std::string& real_id);

  // Ids that the service's tombstones removed.
  void AddTombstonedRows(const std::set<std::string>& ids);
  void AddTombstonedRows(const std::vector<std::string>& ids);

  void AddParcel(const Parcel& parcel);
  void AddPendingParcel(Parcel_Type type);
  void AddSession(const Session& session);
  void AddPresenceUser(const UserPresence& presence);
  void SetRolloutState(const proto::rollouts::RolloutState& state);

  void set_cache_policy(CachePolicy policy) { cache_policy_ = policy; }
  void set_unseen_signals_count_changed() { unseen_signals_count_changed_ = true; }
  void set_leveldb_write_error() { leveldb_write_error_ = true; }

  const std::set<std::string>& ids() const { return ids_; }
  const std::set<std::string>& tombstoned_rows() const { return tombstoned_rows_; }
  const std::set<std::string>& GetIndexIds(const std::string& index_id) const;
  // From temporary to real id.
  const std::map<std::string, std::string>& temp_ids() const { return temp_ids_; }
  const std::map<std::string, std::string>& index_temp_ids() const { return index_temp_ids_; }
  const Payload& data() const { return data_; }
  bool unseen_signals_count_changed() const { return unseen_signals_count_changed_; }
  bool leveldb_write_error() const { return leveldb_write_error_; }

  bool empty(bool ignore_presence) const;
  bool empty_ignoring_presence() const { return empty(true); }

  // Writes one line to the log about the objects of the step, where there are any.
  void Log(Source source) const;
  std::string LogLine(const std::string& source_name) const;

  // For the user interface, lists come without their ids and manifests as text.
  void Serialize(ChangesData* changes_data, bool for_js) const;
  void Serialize(ChangesData* changes_data) const { Serialize(changes_data, false); }
  void SerializeForJs(ChangesData* changes_data) const { Serialize(changes_data, true); }

 private:
  struct Index {
    bool in_place = true;
    std::set<std::string> ids;
  };

  Source source_;
  int64_t start_usec_;
  std::set<std::string> ids_;
  std::set<std::string> root_ids_;
  std::set<std::string> tombstoned_rows_;
  std::map<std::string, Index> indexes_;
  std::map<std::pair<std::string, std::string>, std::set<std::string>> cell_rows_;
  int32_t cell_row_count_ = 0;
  std::map<std::string, std::string> temp_ids_;
  std::map<std::string, std::string> index_temp_ids_;
  std::map<proto::id::Type, uint32_t> type_counts_;
  std::map<Parcel_Type, uint32_t> pending_parcel_counts_;
  std::set<std::string> presence_users_;
  std::set<std::string> presence_threads_;
  std::set<std::string> presence_folders_;
  std::set<std::string> presence_messaging_threads_;
  bool unseen_signals_count_changed_ = false;
  bool leveldb_write_error_ = false;
  Payload data_;
  std::map<std::string, int> copies_;  // from an object's id to its place in its list of data_
  CachePolicy cache_policy_ = CachePolicy::kStartupTypes;
};

// The types that are loaded into memory at start-up.
const std::set<proto::id::Type>& StartupTypes();

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_CHANGES_H_
