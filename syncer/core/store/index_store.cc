/*
 * Maintains sorted lists of object ids as runs of database keys, where the key holds the sort
 * value and the id and the value repeats the id. Reads scan the run under a list's prefix straight
 * from the database. Writes go into the caller's batch, so a read doesn't see them until that
 * batch is written.
 */
#include "syncer/core/store/index_store.h"

#include <leveldb/write_batch.h>

#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"

namespace syncer {
namespace {

// The closing slash keeps a list apart from others whose names begin with its name: "a/" doesn't
// match "ab/".
std::string ListPrefix(const std::string& index_id) { return kIndexPrefix + index_id + "/"; }

// A list that can't be read counts as ending early; then the result is false.
bool ScanEntries(leveldb::DB* db, const std::string& prefix, const EntryVisitor& visit,
                 ListEnd from = ListEnd::kFirst) {
  const leveldb::Status status = from == ListEnd::kFirst ? ScanPrefix(db, prefix, visit)
                                                         : ScanPrefixBackwards(db, prefix, visit);
  if (!status.ok()) LOG(ERROR) << "SYNCER Failed to read " << prefix << ": " << status.ToString();
  return status.ok();
}

}  // namespace

void WriteIndexEntry(leveldb::WriteBatch* batch, Changes* changes, const std::string& index_id,
                     const std::string& object_id, const std::string& sort_value, bool remove) {
  // The sort value is part of the key, so an object whose sort value changes needs its old entry
  // removed as well as a new one written.
  const std::string key = IndexKey(index_id, sort_value, object_id);
  if (remove) {
    batch->Delete(key);
  } else {
    batch->Put(key, object_id);
  }
  // Removals are recorded too, since the list changes either way.
  changes->AddIndexId(index_id, object_id, false);
}

bool IndexStore::HasEntries(const std::string& index_id) const {
  bool found = false;
  ScanEntries(db_, ListPrefix(index_id), [&](const leveldb::Slice&, const leveldb::Slice&) {
    found = true;
    // One entry settles the question, so the scan stops there. A list that fails before its first
    // entry reads as having none.
    return false;
  });
  return found;
}

bool IndexStore::Walk(const std::string& index_id, ListEnd from,
                      const std::function<bool(const std::string& id)>& visit) const {
  const auto visit_id = [&](const leveldb::Slice&, const leveldb::Slice& id) {
    return visit(id.ToString());
  };
  return ScanEntries(db_, ListPrefix(index_id), visit_id, from);
}

void IndexStore::ReadIds(const std::string& index_id, std::vector<std::string>* ids) const {
  // Ids read before a failure stay in the vector, and the caller isn't told that the list was cut
  // short.
  ScanEntries(db_, ListPrefix(index_id), [&](const leveldb::Slice&, const leveldb::Slice& id) {
    ids->push_back(id.ToString());
    return true;
  });
}

void IndexStore::ReadEntries(const std::string& index_id,
                             std::vector<std::pair<std::string, std::string>>* entries) const {
  ScanEntries(db_, ListPrefix(index_id), [&](const leveldb::Slice& rest, const leveldb::Slice& id) {
    // A sort value may hold any byte, so only its length tells where it ends.
    const size_t tail = id.size() + 1;
    // The rest of the key is the sort value, "#" and the id. For "a#b#t1" with id "t1" the tail is
    // 3 bytes, which leaves "a#b". A shorter rest is skipped, as the subtraction would wrap
    // around.
    if (rest.size() >= tail) {
      entries->emplace_back(id.ToString(), std::string(rest.data(), rest.size() - tail));
    }
    return true;
  });
}

bool IndexStore::MoveChildEntries(leveldb::WriteBatch* batch, const std::string& old_parent_id,
                                  const std::string& new_parent_id,
                                  const std::vector<const char*>& families,
                                  Changes* changes) const {
  // Copied into a string because two character pointers can't be joined with +.
  for (const std::string family : families) {
    const std::string old_list = family + old_parent_id;
    const std::string new_list = family + new_parent_id;
    const std::string old_prefix = ListPrefix(old_list);
    const std::string new_prefix = ListPrefix(new_list);
    const bool moved =
        ScanEntries(db_, old_prefix, [&](const leveldb::Slice& rest, const leveldb::Slice& id) {
          batch->Delete(old_prefix + rest.ToString());
          // The sort value and the child's id are carried over byte for byte, so the order within
          // the list stays the same. The batch copies the slices, which needn't outlive the visit.
          batch->Put(new_prefix + rest.ToString(), id);
          return true;
        });
    // Moves already put into the batch stay there, both those of earlier families and those of the
    // part of this list that was read.
    if (!moved) return false;
    changes->AddIndexTempId(old_list, new_list);
  }
  return true;
}

bool IndexStore::DeletePrefix(leveldb::WriteBatch* batch, const std::string& prefix) const {
  // No slash is added, so the prefix may cover several lists, and an empty one covers every list.
  return DeleteRecords(db_, kIndexPrefix + prefix, batch).ok();
}

}  // namespace syncer
