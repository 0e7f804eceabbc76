#ifndef SYNCER_APP_LOOPS_BACKLOG_LOOP_H_
#define SYNCER_APP_LOOPS_BACKLOG_LOOP_H_

#include <string>

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;

// Keeps the replica fresh while the client is in the background, as often as the service asks.
class BacklogLoop final : public Loop {
 public:
  BacklogLoop(API* api, Database* database, Delegate* delegate)
      : api_(api), database_(database), delegate_(delegate) {}
  ~BacklogLoop() override { Stop(); }

 private:
  void ExecuteUpdate() override;
  std::string Name() const override { return "BacklogLoop"; }

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_BACKLOG_LOOP_H_
