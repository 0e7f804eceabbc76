/*
 * Walks the keys that mark objects and cell rows as unsent, and moves unsent children to the real
 * id that replaces their parent's temporary one. RepointDirtyChildren takes the children from a
 * map that FindUnsentChildren fills on the first call of a write state and that later calls reuse.
 * The changed children go into the caller's batch, which the caller has to write.
 */
#include <google/protobuf/message.h>

#include "syncer/core/base/log.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/store/temp_ids.h"
#include "syncer/core/types/type.h"

namespace syncer {

// A Slice doesn't own its bytes, so a visitor that keeps an id must copy it. On false, some ids
// may have been visited already.
bool Storage::ForEachDirtyId(const std::function<void(const leveldb::Slice& id)>& visit) const {
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyPrefix, [&](const leveldb::Slice& id, const leveldb::Slice&) {
        visit(id);
        return true;
      });
  return status.ok();
}

bool Storage::ForEachDirtyChunk(
    const std::function<void(const leveldb::Slice& thread_id, const leveldb::Slice& row_id)>& visit)
    const {
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyChunkPrefix, [&](const leveldb::Slice& rest, const leveldb::Slice&) {
        // The bare prefix as a key names no row.
        if (rest.empty()) return true;
        const ChunkIds ids = SplitChunkKey(rest);
        visit(ids.thread_id, ids.row_id);
        return true;
      });
  return status.ok();
}

bool Storage::FindUnsentChildren(std::multimap<std::string, std::string>* children) const {
  bool all_read = true;
  const leveldb::Status status =
      ScanPrefix(db_, kDirtyPrefix, [&](const leveldb::Slice& id, const leveldb::Slice&) {
        const std::unique_ptr<Object> child = Type::Get(id)->NewMessage();
        if (child == nullptr) return true;
        bool is_stored = false;
        // A failed read ends the scan through the return value below. The scan's own status may
        // still be fine then, so the result needs both.
        all_read = TryRead(id, child.get(), &is_stored);
        for (const std::string& named_id : NamedTempIds(*child)) {
          // Not the object itself: putting it again would bring it back under its old id.
          if (named_id != id) children->emplace(named_id, id.ToString());
        }
        return all_read;
      });
  return status.ok() && all_read;
}

// On false the batch may already hold some of the children, so it must not be taken for complete.
bool Storage::RepointDirtyChildren(leveldb::WriteBatch* batch, const std::string& old_id,
                                   const std::string& new_id) {
  CHECK(write_state_ != nullptr);
  if (!write_state_->unsent_children_) {
    // All at once: an upload may give thousands of parents their real ids.
    std::multimap<std::string, std::string> children;
    if (!FindUnsentChildren(&children)) return false;
    write_state_->unsent_children_ = std::move(children);
  }
  const auto [begin, end] = write_state_->unsent_children_->equal_range(old_id);
  for (auto entry = begin; entry != end; ++entry) {
    // The child may have got its own real id since it was found.
    std::string id = entry->second;
    if (!ResolveId(&id).ok()) return false;
    const std::unique_ptr<Object> child = Type::Get(id)->NewMessage();
    bool is_stored = false;
    if (!TryRead(id, child.get(), &is_stored)) return false;
    if (is_stored && ReplaceNamedId(old_id, new_id, child.get())) {
      UpdateDirtyObject(id, *child, batch);
    }
  }
  return true;
}

}  // namespace syncer
