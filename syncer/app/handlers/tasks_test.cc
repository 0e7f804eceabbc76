/*
 * Checks that UpdateTasks merges each change into the stored user by task id, and that no edit is
 * lost when two threads make them at once.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;

class TasksTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(TasksTest, AChangeSetsOnlyWhatItHas) {
  ASSERT_TRUE(Call<calls::UpdateTasks>("task_changes { task_id: 'a' pinned: true hidden: true }"));
  ASSERT_TRUE(
      Call<calls::UpdateTasks>("task_changes [{ task_id: 'b' }, { task_id: 'a' pinned: false }]"));
  // The second call gives only pinned for 'a', so hidden keeps its true from the first one.
  const User me = Stored<User>("me");
  ASSERT_EQ(me.task_changes_size(), 2);
  EXPECT_EQ(me.task_changes(0).ShortDebugString(), R"(task_id: "a" pinned: false hidden: true)");
  EXPECT_THAT(me.dirty(), ElementsAre(89, 89));
}

using TasksThreadsTest = TasksTest;

TEST_F(TasksThreadsTest, EditsAtOnceLoseNone) {
  const auto add_tasks = [this](const std::string& prefix) {
    for (int i = 0; i < 200; ++i) {
      calls::UpdateTasks::Request request;
      request.add_task_changes()->set_task_id(prefix + std::to_string(i));
      Changes own(Changes::kLocalStep);
      EXPECT_TRUE(Call<calls::UpdateTasks>(request, &own));
    }
  };
  std::thread other(add_tasks, "a");
  add_tasks("b");
  other.join();
  // The prefixes keep the ids apart: a0 to a199 and b0 to b199 make 400, so fewer would mean that
  // one write replaced another.
  EXPECT_EQ(Stored<User>("me").task_changes_size(), 400);
}

}  // namespace
}  // namespace syncer
