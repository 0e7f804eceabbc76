// What the service asks to see of the checksums.

#include <leveldb/db.h>

#include <set>
#include <string>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/checksum/checksum_groups.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"

namespace syncer {
namespace {

// Appends a root's groups to a RootData or an ObjectRequest. The service's own marks, and the root
// metadata that they refer to, go back to it where it asked for them.
template <typename Request>
void AppendGroupData(leveldb::DB* db, const std::string& root_id, bool with_markers,
                     const leveldb::ReadOptions& options, Request* out) {
  ScanGroups(db, options, root_id, [&](proto::id::Type type, const ChecksumValue& stored) {
    proto::api::GroupData* group = out->add_group_data();
    group->set_id_type(type);
    group->set_group_checksum(stored.hash());
    group->set_max_sequence(stored.sequence());
    if (!with_markers) return;
    // Presence decides, not the value: a mark of 0 goes back as well.
    if (stored.has_load_object_marker_sequence()) {
      group->set_load_object_marker_sequence(stored.load_object_marker_sequence());
      group->set_load_object_metadata_index(stored.load_object_metadata_index());
    }
    if (stored.has_checksum_marker_sequence()) {
      group->set_checksum_marker_sequence(stored.checksum_marker_sequence());
      group->set_checksum_metadata_index(stored.checksum_metadata_index());
    }
    // The metadata list is kept in the group of the root's own type alone. It goes out only
    // together with the marks, whose indexes refer to it.
    if (type == ID::Type(root_id)) *out->mutable_root_metadata() = stored.root_metadata();
  });
}

}  // namespace

void Checksum::FillChecksumRequest(proto::api::ChecksumRequest* request) const {
  request->set_use_modal_checksums(true);
  request->set_use_recipe3_checksums(true);
  request->set_fix_dirty_recipe3_compound(true);
  ForEachRootChecksum([&](const std::string& root_id, uint64_t hash) {
    proto::api::RootData* root = request->add_root_data();
    root->set_root_id(root_id);
    root->set_checksum(hash);
    // Roots of other types, such as folders, are sent without the flag even when they have not
    // matched yet.
    if (ID::Type(root_id) == proto::id::THREAD && !IsRootIdChecksummed(root_id)) {
      root->set_never_matched(true);
    }
  });
}

void Checksum::FillPartialChecksumRequest(proto::api::ChecksumRequest* request,
                                          const proto::api::SyncerResponse& response) const {
  request->set_partial_request(true);
  request->set_use_modal_checksums(true);
  request->set_use_recipe3_checksums(true);
  // Compared with the type of the root, not of its groups: a root of a listed type gets the marks
  // of all its visited groups.
  std::set<int> types_with_markers(response.load_object_types().begin(),
                                   response.load_object_types().end());
  // One snapshot for the whole request, so that a root's checksum fits the groups sent with it
  // even if a write lands in between.
  const Snapshot snapshot(db_);
  for (const std::string& root_id : response.root_ids_to_sync()) {
    proto::api::RootData* root = request->add_root_data();
    root->set_root_id(root_id);
    // Set before the read, so that a root without a readable record is still answered, with 0 and
    // no groups.
    root->set_checksum(0);
    ChecksumValue value;
    if (!ReadRecord(db_, snapshot.options(), RootChecksumKey(root_id), &value).ok()) continue;
    root->set_checksum(value.hash());
    AppendGroupData(db_, root_id, types_with_markers.count(ID::Type(root_id)) > 0,
                    snapshot.options(), root);
  }
}

void Checksum::FillObjectRequest(const std::string& id, proto::api::ObjectRequest* request) const {
  request->set_id(id);
  const Snapshot snapshot(db_);
  // Marks are included whatever the type. For an id that is not a root, such as a message's, the
  // scan finds no groups and the request holds the id alone.
  AppendGroupData(db_, id, true, snapshot.options(), request);
}

uint64_t Checksum::GetRootChecksum(const std::string& root_id) const {
  ChecksumValue value;
  ReadRecord(db_, RootChecksumKey(root_id), &value);
  return value.hash();
}

uint64_t Checksum::CombinedRootChecksum() const {
  uint64_t combined = 0;
  // Takes in the same roots as FillChecksumRequest, so it is the XOR of the values sent there:
  // roots of 3 and 8 give 11.
  ForEachRootChecksum([&](const std::string&, uint64_t hash) { combined ^= hash; });
  return combined;
}

void Checksum::GetObjectChecksums(const google::protobuf::RepeatedPtrField<std::string>& ids,
                                  std::map<std::string, uint64_t>* hashes) const {
  const Snapshot snapshot(db_);
  for (const std::string& id : ids) {
    // Cells are summed up by row, so there is no checksum to give for a single one.
    if (ID::IsCellSectionId(id)) continue;
    ChecksumValue value;
    // An id without a record gets no entry, rather than a 0 that would look like a real hash.
    if (ReadRecord(db_, snapshot.options(), ObjectChecksumKey(id), &value).ok()) {
      (*hashes)[id] = value.hash();
    }
  }
}

void Checksum::AddDestroyedRootIds(
    const google::protobuf::RepeatedPtrField<std::string>& root_ids) {
  const Lock lock(&destroyed_root_ids_mutex_);
  // An id added twice is held once, so a single removal lets the root count again.
  destroyed_root_ids_.insert(root_ids.begin(), root_ids.end());
}

void Checksum::RemoveDestroyedRootIds(
    const google::protobuf::RepeatedPtrField<std::string>& root_ids) {
  const Lock lock(&destroyed_root_ids_mutex_);
  for (const std::string& root_id : root_ids) destroyed_root_ids_.erase(root_id);
}

}  // namespace syncer
