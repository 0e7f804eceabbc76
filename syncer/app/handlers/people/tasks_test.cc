#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;

class TasksTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(TasksTest, AChangeSetsOnlyWhatItHas) {
  ASSERT_TRUE(Call<calls::UpdateTasks>("task_changes { task_id: 'a' pinned: true hidden: true }"));
  ASSERT_TRUE(
      Call<calls::UpdateTasks>("task_changes [{ task_id: 'b' }, { task_id: 'a' pinned: false }]"));
  const User me = Stored<User>("me");
  ASSERT_EQ(me.task_changes_size(), 2);
  EXPECT_EQ(me.task_changes(0).ShortDebugString(), R"(task_id: "a" pinned: false hidden: true)");
  EXPECT_THAT(me.dirty(), ElementsAre(89, 89));
}

TEST_F(TasksTest, ATaskHasOneEntryUnderBothItsIds) {
  ids["task"] = "temp:Ctask0000";
  ASSERT_TRUE(Call<calls::UpdateFromEditor>(R"(thread_id: $thread document_id: $document
      document_data { sections { id: $task type: TASK_TYPE position: "b" } })"));
  ASSERT_TRUE(Call<calls::UpdateTasks>("task_changes { task_id: $task pinned: true }"));
  Upload();
  ids["real"] = Stored<Section>("task").id();
  ASSERT_NE(ids["real"], ids["task"]);
  ASSERT_TRUE(Call<calls::UpdateTasks>("task_changes { task_id: $real hidden: true }"));
  ASSERT_TRUE(Call<calls::UpdateTasks>("task_changes { task_id: $task pinned: false }"));
  EXPECT_THAT(Stored<User>("me").task_changes(),
              ElementsAre(HasFields(ids.Expand("task_id: $real pinned: false hidden: true"))));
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
  EXPECT_EQ(Stored<User>("me").task_changes_size(), 400);
}

}  // namespace
}  // namespace syncer
