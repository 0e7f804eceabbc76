// A long answer of the service takes turns with the other writers.

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <thread>

#include "api.pb.h"
#include "syncer/core/store/changes.h"
#include "testing/files.h"
#include "testing/from_text.h"
#include "testing/test_database.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

// Feeds long answers to the database and, before each write, starts a thread that queues for the
// storage mutex. The fail_write hook does this while the lock is held and returns once the
// newcomer sleeps. By the next write the earlier threads must have had their turn, or passed_over
// rises. Three answers are tried: users, cells and checksum rebuilds.
bool IsAsleep(pid_t thread) {
  const std::string stat = ReadFile("/proc/self/task/" + std::to_string(thread) + "/stat");
  return stat.find(") S ") != std::string::npos;
}

// Returns once the new thread waits for the lock, which the caller holds.
std::jthread WaitForTurn(Mutex* mutex, std::atomic<int>* turns) {
  std::promise<pid_t> promise;
  std::future<pid_t> started = promise.get_future();
  std::jthread waiter([=, promise = std::move(promise)]() mutable {
    promise.set_value(gettid());
    const Lock lock(mutex);
    ++*turns;
  });
  // get() blocks until the thread has told its id, so nobody asks for the state of a thread that
  // doesn't run yet.
  EXPECT_TRUE(WaitUntil([thread = started.get()] { return IsAsleep(thread); }));
  return waiter;
}

TEST(DatabaseThreadsTest, WhoWaitsHasTheLockBeforeTheNextPieceOfAnAnswer) {
  constexpr int kPieces = 30;  // of one write each
  const std::string thread_id = TestId(proto::id::THREAD, 1);
  const std::string row_id = TestId(proto::id::SECTION, 1);
  std::string roots, sheets, rebuilds;
  TestDatabase database;
  // One more than kPieces, since the first section is the row and gets no write below: 31 - 1 =
  // 30.
  for (int i = 1; i <= kPieces + 1; ++i) {
    const std::string id = TestId(proto::id::SECTION, i);
    database.Store(
        FromText<Section>("id: '" + id + "' thread_id: '" + thread_id + "' sequence: 1"));
    if (id == row_id) continue;
    roots += "users { id: '" + TestId(proto::id::USER, i) + "' sequence: 1 }";
    sheets += "document_cell_sections { thread_id: '" + thread_id +
              "' cell_sections { id: 's:" + row_id + ";" + id + "' parents { ids: '" + row_id +
              "' ids: '" + id + "' } sequence: 1 part_checksum: 1 } }";
    rebuilds +=
        "rebuild_checksums_for_root { root_id: '" + thread_id + "' group_id_types: SECTION }";
  }

  for (const std::string& answer :
       {"payloads {" + roots + "}", "payloads {" + sheets + "}", rebuilds}) {
    SCOPED_TRACE(answer.substr(0, 30));
    std::atomic<int> turns = 0;
    // Declared after turns, so it goes first and joins the threads while the counter still lives.
    std::vector<std::jthread> waiters;
    int passed_over = 0;
    database.db->fail_write = [&](int) {
      // At the third write two threads have queued, so turns below 2 means that one was passed
      // over.
      passed_over += turns < std::ssize(waiters);
      waiters.push_back(WaitForTurn(database->storage()->mutex(), &turns));
      return false;
    };
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(database->ApplySyncerResponse(FromText<proto::api::SyncerResponse>(answer),
                                              &changes, Source::PARTIAL));
    // The hook refers to locals of this round and must not outlive them.
    database.db->fail_write = nullptr;
    EXPECT_EQ(std::ssize(waiters), kPieces);
    EXPECT_EQ(passed_over, 0);
  }
}

}  // namespace
}  // namespace syncer::testing
