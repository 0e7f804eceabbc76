/*
 * Uses latches to make the pool's promises visible: tasks below the bound run side by side, and a
 * single thread keeps their order.
 */
#include "platform/thread_pool.h"

#include <gtest/gtest.h>

#include <latch>
#include <numeric>
#include <set>

namespace platform {
namespace {

TEST(ThreadPoolThreadsTest, NoTaskWaitsForAnotherBelowTheBound) {
  constexpr int kTasks = 40;
  std::latch first_ran(1), all_run(kTasks);
  ThreadPool pool(kTasks);
  // Leaves an idle thread, which only one of the burst may count on.
  pool.Post([&] { first_ran.count_down(); });
  first_ran.wait();
  // Each task blocks until all 40 have arrived, so with one thread too few the test would hang.
  for (int i = 0; i < kTasks; ++i) pool.Post([&] { all_run.arrive_and_wait(); });
  all_run.wait();
}

TEST(ThreadPoolThreadsTest, OneThreadRunsAllInOrderBeforeThePoolGoes) {
  std::vector<int> order;
  std::set<std::thread::id> threads;
  {
    std::latch posted(1);
    ThreadPool pool(1);
    // Holds the only thread, so that the others pile up in the queue.
    pool.Post([&] { posted.wait(); });
    for (int i = 0; i < 1000; ++i) {
      pool.Post([&, i] {
        order.push_back(i);
        threads.insert(std::this_thread::get_id());
      });
    }
    posted.count_down();
  }
  // The pool has joined its thread by now, so the results can be read without a lock.
  std::vector<int> expected(1000);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(order, expected);
  EXPECT_EQ(threads.size(), 1u);
  EXPECT_FALSE(threads.contains(std::this_thread::get_id()));
}

}  // namespace
}  // namespace platform
