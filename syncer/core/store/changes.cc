/*
 * Collects what a step did and turns it into a log line and a message for others to read. Objects
 * are recorded by id, with a copy in data_ where the policy asks for one; lists, cell rows,
 * presence and parcels are gathered beside them. Real ids should be recorded before the lists that
 * mention them, because temporary ids are resolved as a list entry is added. Nothing here locks.
 */
#include "syncer/core/store/changes.h"

#include <google/protobuf/message.h>

#include <sstream>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/resource_manifest.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

std::string JoinStrings(const std::vector<std::string>& strings) {
  std::string joined;
  for (const std::string& string : strings) {
    // Compares addresses, not text, so a string equal to the first still gets its comma.
    if (&string != &strings.front()) joined += ", ";
    joined += string;
  }
  return joined;
}

// "3 THREAD"
std::string CountOf(uint32_t count, const std::string& name) {
  // Protobuf gives an empty name for a number that the enum does not know.
  return std::to_string(count) + " " + (name.empty() ? "UNKNOWN" : name);
}

// "2 THUMBNAIL, 1 CANNED_SECTIONS"
std::string ParcelCounts(const std::map<Parcel_Type, uint32_t>& counts) {
  std::vector<std::string> parts;
  for (const auto& [type, count] : counts) parts.push_back(CountOf(count, Parcel_Type_Name(type)));
  return JoinStrings(parts);
}

template <typename Strings>
void AddAll(const Strings& strings, google::protobuf::RepeatedPtrField<std::string>* out) {
  for (const std::string& string : strings) *out->Add() = string;
}

void AddAll(const std::map<std::string, std::string>& temp_ids,
            google::protobuf::RepeatedPtrField<ChangesData::TempId>* out) {
  for (const auto& [temp_id, real_id] : temp_ids) {
    ChangesData::TempId* const entry = out->Add();
    entry->set_temp_id(temp_id);
    entry->set_real_id(real_id);
  }
}

}  // namespace

// The clock for the time in LogLine starts here.
Changes::Changes(Source source) : source_(source), start_usec_(timestamp()) {}

void Changes::AddObject(const Type& type, const Object& object, bool update_lists) {
  const std::string id = type.id(object);
  const proto::id::Type id_type = ID::Type(id);
  if (id_type == proto::id::CELL_SECTION) {
    LOG(WARN) << "AddObject should not be called on cell: " << id;
    return;
  }

  // Type counts are of objects, not of writes: a second write of the same id changes neither them
  // nor the root ids.
  if (ids_.insert(id).second) {
    root_ids_.insert(type.root_id(object));
    ++type_counts_[id_type];
  }
  // Runs on every write, not just the first, since a later one may touch other lists.
  if (update_lists) type.AddChangedIndexes(object, this);

  const google::protobuf::FieldDescriptor* const list = PayloadList(id_type);
  // A type without a list in Payload is recorded by id alone.
  if (list == nullptr) return;
  const google::protobuf::Reflection* const reflection = Payload::GetReflection();
  const auto copy = copies_.find(id);
  if (copy != copies_.end()) {
    // An existing copy is refreshed whatever the policy says now. An object copied for its unsent
    // edits would otherwise keep showing them after they were sent.
    reflection->MutableRepeatedMessage(&data_, list, copy->second)->CopyFrom(object);
  } else if (cache_policy_ == CachePolicy::kAll ||
             (cache_policy_ == CachePolicy::kAllButSections && id_type != proto::id::SECTION) ||
             StartupTypes().contains(id_type) || type.dirty(object)) {
    // The size before the addition is the new copy's index: 0 in an empty list, 3 after three
    // others. It stays right because nothing is taken out of data_.
    copies_[id] = reflection->FieldSize(data_, list);
    reflection->AddMessage(&data_, list)->MergeFrom(object);
  }
}

void Changes::AddCellRow(const std::string& document_id, const std::string& container_id,
                         const std::string& row_id) {
  // The set holds each row once, while the count below rises with every call.
  cell_rows_[{document_id, container_id}].insert(row_id);
  ++cell_row_count_;
}

void Changes::AddIndexId(const std::string& index_id, const std::string& id, bool in_place) {
  // The ids come from the service, which could lead them in a circle.
  const std::string* current_id = &id;
  // Follows temporary ids to the real one, with at most as many hops as there are entries, which
  // is enough for the longest chain without a repeat. If A leads to B and B to A, it stops after
  // two hops, back at A. An id without an entry is kept as it is.
  for (size_t hops = 0; hops < temp_ids_.size() && ID::IsTempId(*current_id); ++hops) {
    const auto real_id = temp_ids_.find(*current_id);
    if (real_id == temp_ids_.end()) break;
    current_id = &real_id->second;
  }
  Index& index = indexes_[index_id];
  index.ids.insert(*current_id);
  // One move is enough: later changes in place do not set the list back.
  if (!in_place) index.in_place = false;
}

void Changes::SetIndexNotInPlace(const std::string& index_id) {
  // Creates the entry where there is none, so the list counts as changed even without ids.
  indexes_[index_id].in_place = false;
}

void Changes::AddTempId(const std::string& temp_id, const std::string& real_id) {
  // An id that kept its name needs no entry. A later real id for the same temporary one replaces
  // the earlier.
  if (temp_id != real_id) temp_ids_[temp_id] = real_id;
}

void Changes::AddIndexTempId(const std::string& temp_id, const std::string& real_id) {
  index_temp_ids_[temp_id] = real_id;
}

void Changes::AddTombstonedRows(const std::set<std::string>& ids) {
  tombstoned_rows_.insert(ids.begin(), ids.end());
}

void Changes::AddTombstonedRows(const std::vector<std::string>& ids) {
  tombstoned_rows_.insert(ids.begin(), ids.end());
}

void Changes::AddParcel(const Parcel& parcel) { *data_.add_parcels() = parcel; }

void Changes::AddPendingParcel(Parcel_Type type) { ++pending_parcel_counts_[type]; }

void Changes::AddSession(const Session& session) {
  if (session.has_user_id()) presence_users_.insert(session.user_id());
  if (session.has_thread_id()) presence_threads_.insert(session.thread_id());
  std::map<std::string, int64_t> messaging;
  if (!session.messaging().empty()) Presence::ParseMessaging(session.messaging(), &messaging);
  // Only the threads matter here; the values parsed with them are dropped.
  for (const auto& [thread_id, value] : messaging) presence_messaging_threads_.insert(thread_id);
  for (const std::string& id : Presence::SplitFolderUnion(session.folder_union())) {
    presence_folders_.insert(id);
  }
}

void Changes::AddPresenceUser(const UserPresence& presence) {
  presence_users_.insert(presence.user_id());
}

void Changes::SetRolloutState(const proto::rollouts::RolloutState& state) {
  *data_.mutable_rollout_state() = state;
}

const std::set<std::string>& Changes::GetIndexIds(const std::string& index_id) const {
  // Static, because the method returns a reference and an unknown list needs an empty set that
  // outlives the call.
  static const std::set<std::string> none;
  const auto index = indexes_.find(index_id);
  return index != indexes_.end() ? index->second.ids : none;
}

bool Changes::empty(bool ignore_presence) const {
  // Every recorded object adds a root id, so this covers ids_ too. Temporary ids, tombstones or a
  // rollout state alone leave the step empty.
  if (!root_ids_.empty() || !indexes_.empty() || unseen_signals_count_changed_ ||
      data_.parcels_size() > 0 || !pending_parcel_counts_.empty() || !cell_rows_.empty() ||
      leveldb_write_error_) {
    return false;
  }
  return ignore_presence || (presence_users_.empty() && presence_threads_.empty() &&
                             presence_folders_.empty() && presence_messaging_threads_.empty());
}

void Changes::Log(Source source) const {
  const std::string line = LogLine(Source_Type_Name(source));
  if (!line.empty()) LOG(DATA) << line;
}

// Two threads and three cell rows after 1,500 us give "PARTIAL: 2 THREAD, 3 CELL ROW: 5 total in
// 1.5ms". Parcels are counted once in the total, and the brackets only break them down by type.
std::string Changes::LogLine(const std::string& source_name) const {
  std::vector<std::string> parts;
  uint32_t total = 0;
  for (const auto& [type, count] : type_counts_) {
    total += count;
    parts.push_back(CountOf(count, proto::id::Type_Name(type)));
  }
  if (cell_row_count_ > 0) {
    total += cell_row_count_;
    parts.push_back(CountOf(cell_row_count_, "CELL ROW"));
  }
  if (data_.parcels_size() > 0) {
    std::map<Parcel_Type, uint32_t> counts;
    for (const Parcel& parcel : data_.parcels()) ++counts[parcel.type()];
    total += data_.parcels_size();
    parts.push_back(CountOf(data_.parcels_size(), "PARCEL") + " (" + ParcelCounts(counts) + ")");
  }
  if (!pending_parcel_counts_.empty()) {
    uint32_t pending = 0;
    for (const auto& [type, count] : pending_parcel_counts_) pending += count;
    total += pending;
    parts.push_back(CountOf(pending, "PENDING_PARCEL") + " (" +
                    ParcelCounts(pending_parcel_counts_) + ")");
  }
  // Steps that changed only lists or presence have no parts and so no line.
  if (parts.empty()) return "";

  std::ostringstream line;
  line << source_name << ": " << JoinStrings(parts) << ": " << total << " total in "
       << static_cast<double>(timestamp() - start_usec_) / 1000.0 << "ms";
  return line.str();
}

// Adds to the repeated fields but replaces the data, so the message passed in should be empty.
void Changes::Serialize(ChangesData* changes_data, bool for_js) const {
  CHECK(changes_data);
  AddAll(ids_, changes_data->mutable_ids());
  for (const auto& [index_id, index] : indexes_) {
    ChangesData::Index* const entry = changes_data->add_indexes();
    entry->set_index_id(index_id);
    entry->set_in_place(index.in_place);
    if (!for_js) AddAll(index.ids, entry->mutable_ids());
  }
  AddAll(temp_ids_, changes_data->mutable_temp_ids());
  AddAll(index_temp_ids_, changes_data->mutable_index_temp_ids());

  AddAll(presence_users_, changes_data->mutable_presence_ids());
  AddAll(presence_threads_, changes_data->mutable_presence_ids());
  AddAll(presence_folders_, changes_data->mutable_presence_ids());
  for (const std::string& thread_id : presence_messaging_threads_) {
    // A thread that is also in presence_threads_ was added above and must not come twice.
    if (!presence_threads_.contains(thread_id)) changes_data->add_presence_ids(thread_id);
  }

  for (const auto& [container, row_ids] : cell_rows_) {
    ChangesData::CellSections* const cells = changes_data->add_cell_sections();
    cells->set_document_id(container.first);
    cells->set_container_id(container.second);
    for (const std::string& row_id : row_ids) cells->add_changed_rows()->set_row_id(row_id);
  }

  *changes_data->mutable_data() = data_;
  // Converts the copy in the message; data_ keeps its parcels as they were and can be serialized
  // again.
  if (for_js) {
    for (Parcel& parcel : *changes_data->mutable_data()->mutable_parcels()) {
      ConvertResourceManifestParcel(&parcel);
    }
  }
  if (unseen_signals_count_changed_) changes_data->set_unseen_signals_count_changed(true);
  if (leveldb_write_error_) changes_data->set_leveldb_write_error(true);
}

// AddObject copies objects of these types under every cache policy, where Payload has a list for
// them, so a type added here also makes the recorded steps larger.
const std::set<proto::id::Type>& StartupTypes() {
  static const std::set<proto::id::Type> types = {
      proto::id::THREAD,         proto::id::DOCUMENT,       proto::id::USER,
      proto::id::CONTACT,        proto::id::FOLDER,         proto::id::FOLDER_MEMBER,
      proto::id::FOLDER_OBJECT,  proto::id::WORKGROUP,      proto::id::USER_REQUEST,
      proto::id::COMPANY,        proto::id::COMPANY_MEMBER, proto::id::SIGNAL,
      proto::id::ELEMENT_CONFIG,
  };
  return types;
}

}  // namespace syncer
