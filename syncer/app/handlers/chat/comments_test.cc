/*
 * Tests how the comments on one annotation share a flag and a count, by calling the message
 * handlers and reading the stored records. Comment adds a message to $note and keeps its id by
 * name; Count and InThread then read the two things that must stay in step.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "syncer/core/base/id.h"
#include "testing/has_fields.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using ::testing::IsEmpty;
using testing::TestId;

class CommentsTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Only an id; no section is stored for it here.
  CommentsTest() { ids["note"] = TestId(proto::id::SECTION, 1, "Doc"); }

  // Comments on $note, and names the new message.
  void Comment(const std::string& name, const std::string& message = "",
               const std::string& request = "") {
    // Gives each comment a later time than the one before.
    clock.Advance(1);
    ids[name] = Call<calls::SendMessage>("annotation_id: $note message { thread_id: $thread " +
                                         message + "}" + request)
                    .value()
                    .message_id();
  }

  // Expects a single entry for the annotation, even at a count of 0.
  int Count() {
    const auto all = Stored<Document>("document").annotation_metadatas().metadatas();
    EXPECT_EQ(all.size(), 1);
    return all.empty() ? -1 : all[0].message_count();
  }

  std::vector<std::string> InThread() { return engine.database.Ids("Message/" + ids["thread"]); }

  SettableClock clock;
};

TEST_F(CommentsTest, TheLastCommentCarriesTheAnnotationIntoTheThread) {
  Comment("a", "annotation { snippet { html: 'train' } }");
  Comment("b");
  // The brace is left open, so that each expectation can add its own flag.
  const std::string annotation =
      ids.Expand("annotation { id: $note creator_user_id: $me snippet { html: 'train' } ");
  // The second mark on this comment comes from the next one taking over the flag. The snippet was
  // given here alone, and the next one copied it.
  EXPECT_THAT(Stored<Message>("a"),
              HasFields("dirty: [1, 22]" + annotation + "is_last_for_annotation: false }"));
  EXPECT_THAT(Stored<Message>("b"),
              HasFields("dirty: [1]" + annotation + "is_last_for_annotation: true }"));
  EXPECT_THAT(InThread(), ElementsAre(ids["b"]));
  // Each comment marks the count's field again; equal marks aren't merged.
  EXPECT_THAT(Stored<Document>("document").dirty(), ElementsAre(16, 16));
  EXPECT_EQ(Call<calls::GetMessagingPresence>("").value().messaging(), "");

  Comment("sticker", "", "is_feedback_sticker_response: true");
  EXPECT_TRUE(Stored<Message>("sticker").annotation().is_feedback_sticker_response());
}

TEST_F(CommentsTest, TheCountIsThatOfTheCommentsThatAreLeft) {
  for (const char* name : {"a", "b", "c"}) Comment(name);
  // An edit must not count as a new comment.
  ASSERT_TRUE(Call<calls::UpdateMessage>("message_id: $c message { text: 'By boat' }"));
  EXPECT_EQ(Count(), 3);
  EXPECT_THAT(InThread(), ElementsAre(ids["c"]));

  ASSERT_TRUE(Call<calls::DeleteMessage>("message_id: $c"));
  EXPECT_EQ(Count(), 2);
  EXPECT_THAT(InThread(), ElementsAre(ids["b"]));
  ASSERT_TRUE(Call<calls::DeleteMessage>("message_id: $a"));
  EXPECT_EQ(Count(), 1);
  EXPECT_THAT(InThread(), ElementsAre(ids["b"]));
  ASSERT_TRUE(Call<calls::DeleteMessage>("message_id: $b"));
  EXPECT_EQ(Count(), 0);
  EXPECT_THAT(InThread(), IsEmpty());
}

TEST_F(CommentsTest, CountsAllCommentsOfTwoWindowsAtOnce) {
  // Built before the threads start, so neither of them uses ids.
  const auto request = testing::FromText<calls::SendMessage::Request>(
      ids.Expand("annotation_id: $note message { thread_id: $thread }"));
  const auto comment = [&] {
    for (int i = 0; i < 100; ++i) {
      // Each call gets its own Changes, so the threads don't share the fixture's.
      Changes own(Changes::kLocalStep);
      EXPECT_TRUE(Call<calls::SendMessage>(request, &own));
    }
  };
  std::thread other(comment);
  comment();
  other.join();
  // If both threads read the same count before writing, a comment would be lost and the total
  // would end below 200.
  EXPECT_EQ(Count(), 200);
  EXPECT_EQ(Stored<Document>("document").dirty_size(), 200);
}

TEST_F(CommentsTest, AnAnnotationStaysOneWhenItGetsItsRealId) {
  // Replaces the id from the constructor with one that the upload will change.
  ids["note"] = ID::NewTempId(proto::id::SECTION);
  ASSERT_TRUE(engine.database->storage()->Write(
      testing::FromText<Section>(ids.Expand(R"(id: $note dirty: 1 root_id: $thread
          thread_id: $thread document_id: $document type: CONTROL_HIGHLIGHT_TYPE)")),
      &changes));
  Comment("a");
  Upload();
  const std::string real_id = Stored<Section>("note").id();
  ASSERT_NE(real_id, ids["note"]);

  // $note is still the temporary id, yet this comment must join the first under the real one, with
  // a single entry for the count.
  Comment("b");
  EXPECT_EQ(engine.database.Ids("Message/annotation/" + real_id).size(), 2u);
  EXPECT_EQ(Count(), 2);
  EXPECT_THAT(InThread(), ElementsAre(ids["b"]));
}

}  // namespace
}  // namespace syncer
