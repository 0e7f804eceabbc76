// The list of joined workgroups is the one whose entries are shared: the user may have several
// member records in a workgroup, and has joined it for as long as one of them is active.

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include <algorithm>
#include <map>

#include "syncer/core/base/log.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

// The member records that a batch writes, by key. A deleted one is empty.
class WrittenMembers final : public leveldb::WriteBatch::Handler {
 public:
  void Put(const leveldb::Slice& key, const leveldb::Slice& value) override {
    if (key.starts_with(prefix_)) ParseRecord(key, value, &members[key.ToString()]);
  }
  void Delete(const leveldb::Slice& key) override {
    if (key.starts_with(prefix_)) members[key.ToString()].Clear();
  }

  std::map<std::string, syncer::WorkgroupMember> members;

 private:
  const std::string prefix_ = ObjectKey(proto::id::WORKGROUP_MEMBER, "");
};

// Whether the person is still active in the workgroup by another record, once the batch is written.
// True also where the store can't tell: a failed read must not hide a workgroup.
bool MayHaveAnotherMembership(const syncer::WorkgroupMember& member,
                              const leveldb::WriteBatch& batch, leveldb::DB* db) {
  WrittenMembers written;
  batch.Iterate(&written);
  std::map<std::string, syncer::WorkgroupMember>& members = written.members;
  bool is_read = true;
  const leveldb::Status scanned =
      ScanPrefix(db, kIndexPrefix + (lists::kMembersOfWorkgroup + member.workgroup_id()) + "/",
                 [&](const leveldb::Slice&, const leveldb::Slice& id) {
                   const auto [other, is_new] =
                       members.try_emplace(ObjectKey(proto::id::WORKGROUP_MEMBER, id));
                   if (is_new) is_read = ReadRecordIfAny(db, other->first, &other->second);
                   return is_read;
                 });
  if (!scanned.ok() || !is_read) {
    LOG(ERROR) << "SYNCER Cannot read the members of " << member.workgroup_id();
    return true;
  }
  return std::any_of(members.begin(), members.end(), [&](const auto& entry) {
    const syncer::WorkgroupMember& other = entry.second;
    return other.id() != member.id() && other.user_id() == member.user_id() &&
           other.workgroup_id() == member.workgroup_id() && IsActive(other);
  });
}

}  // namespace

void WorkgroupMember::UpdateIndexes(leveldb::WriteBatch* batch, IndexStore* index_store,
                                    const std::string& user_id, const Object& object, bool remove,
                                    Changes* changes) const {
  const syncer::WorkgroupMember& member = Cast(object);
  Entries entries = Lists(member, user_id);
  // An ended membership has no say; an active one takes the entry along only if it is the last.
  std::erase_if(entries, [&](const ListEntry& entry) {
    return entry.list_id == lists::kJoinedWorkgroups &&
           (!entry.listed ||
            (remove && MayHaveAnotherMembership(member, *batch, index_store->db())));
  });
  WriteEntries(batch, entries, member.id(), remove, changes);
}

}  // namespace syncer::types
