// Which of their tasks the user has pinned or hidden.

#include <map>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"

namespace syncer {

bool Handlers::UpdateTasks(const calls::UpdateTasks::Request& request,
                           calls::UpdateTasks::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  std::map<std::string, User::TaskChange*> by_task;  // by real id
  for (User::TaskChange& stored : *user->mutable_task_changes())
    by_task[edit.RealId(stored.task_id())] = &stored;
  for (const auto& change : request.task_changes()) {
    const std::string task_id = edit.RealId(change.task_id());
    User::TaskChange*& stored = by_task[task_id];
    if (stored == nullptr) stored = user->add_task_changes();
    stored->set_task_id(task_id);
    if (change.has_pinned()) stored->set_pinned(change.pinned());
    if (change.has_hidden()) stored->set_hidden(change.hidden());
  }
  edit.Mark(user, User::kTaskChangesFieldNumber);
  return edit.Commit();
}

}  // namespace syncer
