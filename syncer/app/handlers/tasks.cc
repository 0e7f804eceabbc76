// Which of their tasks the user has pinned or hidden.

#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/local_edit.h"

namespace syncer {

bool Handlers::UpdateTasks(const calls::UpdateTasks::Request& request,
                           calls::UpdateTasks::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  std::map<std::string, User::TaskChange*> by_task;
  for (User::TaskChange& stored : *user->mutable_task_changes())
    by_task[stored.task_id()] = &stored;
  for (const auto& change : request.task_changes()) {
    User::TaskChange*& stored = by_task[change.task_id()];
    if (stored == nullptr) stored = user->add_task_changes();
    stored->set_task_id(change.task_id());
    if (change.has_pinned()) stored->set_pinned(change.pinned());
    if (change.has_hidden()) stored->set_hidden(change.hidden());
  }
  edit.Mark(user, User::kTaskChangesFieldNumber);
  return edit.Commit();
}

}  // namespace syncer
