// What the service works out for itself when a client sends it an edit.

#include <algorithm>

#include "syncer/core/base/order.h"
#include "syncer/core/base/timestamp.h"
#include "testing/service/loopback_service.h"

namespace syncer::testing {
namespace {

using FolderEnum = proto::folders::FolderEnum;

// Whether the sender made the object, or changed this field of it.
bool Changed(const std::set<int>& marks, int field) {
  // A mark for the id field means a new object, so each field of it counts as changed. Thread's
  // number stands in for that of the caller's type, which must number its id alike.
  return marks.contains(Thread::kIdFieldNumber) || marks.contains(field);
}

}  // namespace

// Null for an unknown id and also for an object of another type, which lets the rules below pick
// their case by trying one type after another. The object stays owned by the map.
template <typename Kind>
Kind* LoopbackService::Stored(const std::string& id) {
  const auto found = objects_.find(id);
  return found != objects_.end() ? dynamic_cast<Kind*>(found->second.message.get()) : nullptr;
}

void LoopbackService::Note(const std::string& id) {
  if (const auto* const message = Stored<syncer::Message>(id)) {
    // Starts at 0 for a thread not seen before. Taking the maximum keeps an older message, saved
    // later, from setting the count back.
    int64_t& last = last_sent_sequences_[message->thread_id()];
    // Without a number of its own a message counts by its version.
    last = std::max(last,
                    message->has_sent_sequence() ? message->sent_sequence() : message->sequence());
  } else if (const auto* const entry = Stored<FolderObject>(id)) {
    std::string& top = top_positions_[entry->folder_id()];
    top = std::max(top, entry->position());
  } else if (const auto* const user = Stored<User>(id)) {
    if (user->has_starred_folder_id()) star_folder_ids_.insert(user->starred_folder_id());
    if (user->has_shortcuts_folder_id()) star_folder_ids_.insert(user->shortcuts_folder_id());
  } else if (const auto* const folder = Stored<Folder>(id)) {
    if (folder->folder_class() == FolderEnum::COLLECTION) star_folder_ids_.insert(id);
  }
}

void LoopbackService::ApplyRules(const std::string& id, const std::set<int>& marks,
                                 std::set<std::string>* changed_ids) {
  if (auto* const message = Stored<syncer::Message>(id)) {
    if (marks.contains(syncer::Message::kIdFieldNumber)) Send(message, changed_ids);
  } else if (auto* const entry = Stored<FolderObject>(id)) {
    if (!entry->deleted() && entry->position().empty()) {
      std::string& top = top_positions_[entry->folder_id()];
      // Writing through the reference moves the folder's top along, so a second entry without a
      // position lands after this one.
      top = Order::Generate(top, "");
      entry->set_position(top);
    }
    // Deleted entries come here too, since taking one out can end a star.
    if (star_folder_ids_.contains(entry->folder_id())) UpdateStar(entry->object_id(), changed_ids);
  } else if (auto* const folder = Stored<Folder>(id)) {
    if (!Changed(marks, Folder::kParentIdFieldNumber)) return;
    UpdatePath(folder, changed_ids);
    if (!marks.contains(Folder::kParentIdFieldNumber)) return;
    // The folders below still have this id in their old paths, which is how they are found.
    for (const auto& [other_id, object] : objects_) {
      Folder* const other = Stored<Folder>(other_id);
      if (other != nullptr && other->full_path().find(id) != std::string::npos) {
        UpdatePath(other, changed_ids);
      }
    }
  }
}

void LoopbackService::Send(syncer::Message* message, std::set<std::string>* changed_ids) {
  // A message that comes again, its answer lost, keeps its place.
  const auto [place, is_new] = sent_messages_.try_emplace(message->id());
  if (is_new) {
    // Keeps times strictly rising even when the clock stands still: after 100, a clock at 100
    // gives 101.
    last_updated_usec_ = std::max(timestamp(), last_updated_usec_ + 1);
    int64_t& last = last_sent_sequences_[message->thread_id()];
    if (last < INT64_MAX) ++last;
    place->second = {last_updated_usec_, last};
  }
  message->set_created_usec(place->second.created_usec);
  message->set_sent_sequence(place->second.sent_sequence);

  Thread* const thread = Stored<Thread>(message->thread_id());
  if (thread == nullptr) return;
  // An older message that is sent again must not move the thread: with 9 as the last number, one
  // that keeps 8 stops here.
  if (message->sent_sequence() != last_sent_sequences_[thread->id()]) return;
  if (thread->has_inbox_position() ||
      thread->thread_class() != proto::threads::ThreadEnum::CHANNEL) {
    thread->set_inbox_position(message->created_usec());
  }
  changed_ids->insert(thread->id());
}

// Works the star out anew from all entries, so a thread that lies in two star folders keeps it
// when one entry is deleted.
void LoopbackService::UpdateStar(const std::string& thread_id, std::set<std::string>* changed_ids) {
  Thread* const thread = Stored<Thread>(thread_id);
  if (thread == nullptr) return;
  thread->set_starred(std::any_of(objects_.begin(), objects_.end(), [&](const auto& stored) {
    const auto* const entry = dynamic_cast<const FolderObject*>(stored.second.message.get());
    return entry != nullptr && !entry->deleted() && entry->object_id() == thread_id &&
           star_folder_ids_.contains(entry->folder_id());
  }));
  changed_ids->insert(thread_id);
}

// Walks up by parent ids, not by the parents' own paths, so it doesn't matter which of them was
// updated first. For c under b under a, the path grows from c to b,c and a,b,c; it ends there if a
// is not stored.
void LoopbackService::UpdatePath(Folder* folder, std::set<std::string>* changed_ids) {
  std::string path = folder->id();
  // An empty parent is found in any path, and so ends the walk as a cycle does.
  for (const Folder* step = folder;
       step != nullptr && path.find(step->parent_id()) == std::string::npos;
       step = Stored<Folder>(step->parent_id())) {
    path = step->parent_id() + "," + path;
  }
  if (path == folder->full_path()) return;
  folder->set_full_path(path);
  changed_ids->insert(folder->id());
}

}  // namespace syncer::testing
