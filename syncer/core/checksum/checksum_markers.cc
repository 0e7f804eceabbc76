// Changes to the checksums that the service asks for, rather than because objects were stored.

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include <map>
#include <set>
#include <string>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/checksum/checksum_groups.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

using Groups = std::map<int, ChecksumValue>;

// Finds the metadata among the root's, or adds it under the lowest free index.
int FindOrAddMetadata(const RootMetadata& metadata, ChecksumValue* own_group, bool* added) {
  const std::string wanted = metadata.SerializePartialAsString();
  std::set<int> used;
  for (const RootMetadata& entry : own_group->root_metadata()) {
    // Compared without the index, which is given out here on storing: the same metadata then finds
    // its earlier entry whatever index that got.
    RootMetadata without_index = entry;
    without_index.clear_metadata_index();
    if (without_index.SerializePartialAsString() == wanted) return entry.metadata_index();
    used.insert(entry.metadata_index());
  }
  // With 0 and 2 in use this stops at 1. Groups refer to the index and not to the position in the
  // list, so entries keep theirs when others are deleted.
  int index = 0;
  while (used.count(index) > 0) ++index;
  RootMetadata* entry = own_group->add_root_metadata();
  *entry = metadata;
  entry->set_metadata_index(index);
  *added = true;
  return index;
}

// Drops the metadata that no group refers to. True when there was any.
bool DropUnusedMetadata(const Groups& groups, int current_index, ChecksumValue* own_group) {
  std::set<int> used = {current_index};
  for (const auto& [type, value] : groups) {
    if (value.load_object_marker_sequence() != 0) used.insert(value.load_object_metadata_index());
    if (value.has_checksum_metadata_index()) used.insert(value.checksum_metadata_index());
  }
  auto* entries = own_group->mutable_root_metadata();
  const int before = entries->size();
  // Runs from the back, so that a deletion does not shift the entries still to be looked at.
  for (int i = entries->size() - 1; i >= 0; --i) {
    if (used.count(entries->Get(i).metadata_index()) == 0) entries->DeleteSubrange(i, 1);
  }
  return entries->size() != before;
}

}  // namespace

// Changes the groups in memory first and writes the dirty ones in one batch, so a refused update
// leaves the database as it was. The group of the root's own type also holds the metadata list to
// which the marks of all the root's groups refer by index.
bool Checksum::UpdateGroupMarkers(const proto::api::RootData& update, Changes* changes) {
  if (update.group_data().empty()) return true;
  const std::string& root_id = update.root_id();
  const int own_type = ID::Type(root_id);
  Groups groups;
  const leveldb::Status status =
      ScanGroups(db_, leveldb::ReadOptions(), root_id,
                 [&](proto::id::Type type, const ChecksumValue& group) { groups[type] = group; });
  if (!Storage::CheckWriteStatus(status, changes, delegate_)) return false;
  std::set<int> dirty;

  const RootMetadata metadata =
      update.root_metadata().empty() ? RootMetadata() : update.root_metadata(0);
  bool added = false;
  const int index = FindOrAddMetadata(metadata, &groups[own_type], &added);
  if (added) dirty.insert(own_type);

  bool load_object_seen = false;
  bool checksum_seen = false;
  for (const proto::api::GroupData& group : update.group_data()) {
    // A group without a record starts out empty here: a mark can be stored before there is any
    // object of its type.
    ChecksumValue& value = groups[group.id_type()];
    if (group.has_load_object_marker_sequence()) {
      value.set_load_object_marker_sequence(group.load_object_marker_sequence());
      value.set_load_object_metadata_index(index);
      dirty.insert(group.id_type());
      load_object_seen = true;
    }
    if (group.has_checksum_marker_sequence()) {
      value.set_checksum_marker_sequence(group.checksum_marker_sequence());
      value.set_checksum_metadata_index(index);
      dirty.insert(group.id_type());
      checksum_seen = true;
    }
  }
  if (dirty.empty()) return true;
  // Nothing is written yet, so returning here also discards the metadata that was added above.
  if (load_object_seen && checksum_seen) {
    LOG(ERROR) << "Updates to both load_object and checksum marker sequences "
               << "unexpectedly seen; ignoring.";
    return false;
  }
  // Must come after the marks have moved: a group that has just switched to the new index may have
  // held the last reference to an old entry.
  if (DropUnusedMetadata(groups, index, &groups[own_type])) dirty.insert(own_type);

  leveldb::WriteBatch batch;
  for (const int type : dirty) PutRecord(&batch, GroupChecksumKey(root_id, type), groups[type]);
  return Storage::CheckWriteStatus(db_->Write(leveldb::WriteOptions(), &batch), changes, delegate_);
}

// Group and root hashes start from 0 and take in only the checksums passed; stored records are
// read for what else they hold, such as sequences, marks and flags. A failed read returns before
// the single batch is written, so the levels change together or not at all.
bool Checksum::ApplyObjectChecksums(const std::string& root_id, std::set<proto::id::Type> types,
                                    const std::map<std::string, uint64_t>& objects,
                                    const std::map<std::string, uint64_t>& rows,
                                    bool clear_marker_sequences, Changes* changes) {
  const auto read = [&](const std::string& key, google::protobuf::MessageLite* out) {
    const leveldb::Status status = ReadRecord(db_, key, out);
    return status.IsNotFound() || Storage::CheckWriteStatus(status, changes, delegate_);
  };
  leveldb::WriteBatch batch;
  uint64_t root_hash = 0;
  std::map<int, uint64_t> groups;
  // A listed type without objects has to be written as 0, or its old hash would stay while the
  // root no longer counts it.
  for (const proto::id::Type type : types) groups[type] = 0;

  for (const auto& [id, part_checksum] : objects) {
    ChecksumValue value;
    value.set_hash(part_checksum);
    PutRecord(&batch, ObjectChecksumKey(id), value);
    root_hash ^= part_checksum;
    groups[ID::Type(id)] ^= part_checksum;
  }

  std::map<std::string, RowChecksums> row_groups;
  for (const auto& [row_id, checksum] : rows) {
    const std::string key = RowGroupChecksumKey(root_id, row_id);
    const auto [row_group, is_new] = row_groups.try_emplace(key);
    // Rows can share a record. It is read for the first of them only; reading it again would lose
    // the checksum just set for another.
    if (is_new && !read(key, &row_group->second)) return false;
    RowChecksum* row = nullptr;
    for (RowChecksum& entry : *row_group->second.mutable_checksums()) {
      if (entry.row_id() == row_id) row = &entry;
    }
    if (row == nullptr) {
      row = row_group->second.add_checksums();
      row->set_row_id(row_id);
    }
    row->set_checksum(checksum);
    root_hash ^= checksum;
    // Rows bring this group in even when the caller did not list its type.
    groups[proto::id::CELL_SECTION] ^= checksum;
  }
  for (const auto& [key, row_group] : row_groups) PutRecord(&batch, key, row_group);

  for (const auto& [type, hash] : groups) {
    const std::string key = GroupChecksumKey(root_id, type);
    ChecksumValue value;
    if (!read(key, &value)) return false;
    if (clear_marker_sequences) {
      ClearGroupMarkers(&value);
      value.clear_root_metadata();
    }
    value.set_hash(hash);
    PutRecord(&batch, key, value);
  }

  ChecksumValue stored;
  if (!read(RootChecksumKey(root_id), &stored)) return false;
  ChecksumValue root;
  root.set_hash(root_hash);
  // The root record is built anew, so its flags are carried over by hand. Without is_guest a
  // guest's root would begin to count in CombinedRootChecksum.
  if (stored.deleted()) root.set_deleted(true);
  if (stored.is_guest()) root.set_is_guest(true);
  PutRecord(&batch, RootChecksumKey(root_id), root);
  // In the same batch as the values, so that the mark never exists without them.
  batch.Put(FreshMarkerKey(root_id), "");
  return Storage::CheckWriteStatus(db_->Write(leveldb::WriteOptions(), &batch), changes, delegate_);
}

}  // namespace syncer
