/*
 * Tests three things that the editor asks for: edits to a document that has been uploaded
 * meanwhile, the record of first openings, and local snapshots. The helpers of the fixture create
 * a document and send edits to it, with the ids kept by name so that a request can say "$new".
 * Those ids stay the same after an upload, although the document has got others.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/store/preferences.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;

class EditorTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Must come before Edit, which needs both of the ids set here. The second one is found through
  // the stored thread, as the answer has only the thread's id.
  void CreateDocument() {
    ids["new"] = Call<calls::CreateDocument>("").value().thread_id();
    ids["new_document"] = Stored<Thread>("new").document_id();
  }
  void Edit(const std::string& sections) {
    ASSERT_TRUE(Call<calls::UpdateFromEditor>(
        "thread_id: $new document_id: $new_document document_data {" + sections + "}"));
  }
};

TEST_F(EditorTest, MovesTheChildrenOfADocumentThatGotItsRealId) {
  proto::rollouts::RolloutState rollouts;
  rollouts.set_syncer_position_path_update(true);
  engine.database->preferences()->SetRolloutState(rollouts, &changes);
  CreateDocument();
  ids["list"] = "temp:C:list0000";
  ids["item"] = "temp:C:item0000";
  Edit(R"(sections { id: $list type: LIST_TYPE position: "b" }
          sections { id: $item position: "a" parents { ids: $list container_id: $list } })");
  Upload();
  // Moves the list from "b" to "c" without mentioning the item. The item's path begins with the
  // list's position, so it has to be rewritten too.
  Edit(R"(sections { id: $list sequence: 1 position: "c" })");
  EXPECT_EQ(Stored<Section>("item").position_path(), "c-a");

  Payload report;
  ASSERT_TRUE(report.ParsePartialFromPbLiteString(
      Call<calls::GetEditorDiagnosticReport>("thread_id: $new").value().report()));
  // The two sections are the list and the item. The document has no messages.
  EXPECT_THAT(
      (std::vector{report.threads_size(), report.thread_members_size(), report.documents_size(),
                   report.messages_size(), report.sections_size()}),
      ElementsAre(1, 1, 1, 0, 2));
  EXPECT_FALSE(Call<calls::GetEditorDiagnosticReport>("thread_id: $document"));
}

TEST_F(EditorTest, RecordsTheFirstOpeningOnly) {
  ASSERT_TRUE(engine.database->MarkRootIdChecksummed(ids["thread"]));
  for (const std::string name : {"thread", "chat", "thread"}) {
    EXPECT_TRUE(Call<calls::RecordEditorLoad>("thread_id: $" + name));
  }
  // Two metrics for three calls: the repeated "thread" isn't counted. Only "thread" was marked as
  // checksummed, hence one available and one not.
  EXPECT_THAT(TakeMetrics(), ElementsAre("first_open_available", "first_open_unavailable"));
  CreateDocument();
  EXPECT_FALSE(Call<calls::RecordEditorLoad>("thread_id: $new"));
  EXPECT_FALSE(Call<calls::RecordEditorLoad>("thread_id: $document"));
}

TEST_F(EditorTest, KeepsSnapshots) {
  // Before anything is saved, the answer already has its list of snapshots, only without entries.
  EXPECT_TRUE(
      Call<calls::GetLocalDocumentSnapshots>("document_id: $document").value().has_snapshots());
  ASSERT_TRUE(Call<calls::SaveLocalDocumentSnapshot>(
      "document_id: $document dom: '<p>' document_data { sections { id: $section } }"));
  const auto snapshots = Call<calls::GetLocalDocumentSnapshots>("document_id: $document")
                             .value()
                             .snapshots()
                             .snapshots();
  // The snapshot comes back with both of its parts, the page's text and the document's sections.
  ASSERT_EQ(snapshots.size(), 1);
  EXPECT_EQ(snapshots[0].dom(), "<p>");
  EXPECT_EQ(snapshots[0].document_data().sections(0).id(), ids["section"]);
}

}  // namespace
}  // namespace syncer
