/*
 * Runs the document editor's calls against a signed-in test user and checks what is stored, loaded
 * or reported afterwards. Most of the tests share one path: a document is created, sections are
 * edited into it, it is uploaded, and then it is edited once more under the ids from before the
 * upload. The map of ids keeps those earlier ids, because an upload doesn't change its entries, so
 * the later edits play an editor that knows nothing of the new ones. The remaining tests cover the
 * record of first openings and the local snapshots.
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
  // Puts the new thread under "new" and its document under "new_document". The document's id isn't
  // in the answer, so it is read from the stored thread. This has to run before Edit, whose
  // request names both.
  void CreateDocument(const std::string& request = "") {
    ids["new"] = Call<calls::CreateDocument>(request).value().thread_id();
    ids["new_document"] = Stored<Thread>("new").document_id();
  }
  void Edit(const std::string& sections) {
    ASSERT_TRUE(Call<calls::UpdateFromEditor>(
        "thread_id: $new document_id: $new_document document_data {" + sections + "}"));
  }
};

// Only the list is in the second edit, yet the path of its item must change from "b-a" to "c-a".
// The item was stored as a child of the list's temporary id, so the link between them has to
// survive the upload.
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
  Edit(R"(sections { id: $list sequence: 1 position: "c" })");
  EXPECT_EQ(Stored<Section>("item").position_path(), "c-a");

  Payload report;
  ASSERT_TRUE(report.ParsePartialFromPbLiteString(
      Call<calls::GetEditorDiagnosticReport>("thread_id: $new").value().report()));
  // One thread, member and document, no messages, and the list with its item as the two sections.
  EXPECT_THAT(
      (std::vector{report.threads_size(), report.thread_members_size(), report.documents_size(),
                   report.messages_size(), report.sections_size()}),
      ElementsAre(1, 1, 1, 0, 2));
  EXPECT_FALSE(Call<calls::GetEditorDiagnosticReport>("thread_id: $document"));
}

// The same text begins both edits, so the second one names root, thread and document by ids that
// the upload has replaced, and does so inside the content as well.
TEST_F(EditorTest, AParagraphMayNameItsDocumentByTheReplacedIds) {
  CreateDocument();
  ids["paragraph"] = "temp:C:text0000";
  const std::string paragraph =
      "sections { id: $paragraph root_id: $new thread_id: $new document_id: $new_document ";
  Edit(paragraph + "position: 'a' }");
  Upload();
  Edit(paragraph + "sequence: 1 content { document { doc_id: $new_document } } }");

  const Thread thread = Stored<Thread>("new");
  const std::vector<Section> sections = Listed<Section>("Section/" + thread.document_id());
  // A single section shows that the second edit changed the paragraph and didn't store another one
  // beside it.
  ASSERT_EQ(sections.size(), 1u);
  EXPECT_EQ(sections[0].root_id(), thread.id());
  EXPECT_EQ(sections[0].thread_id(), thread.id());
  EXPECT_EQ(sections[0].content().document().doc_id(), thread.document_id());
}

TEST_F(EditorTest, ASpreadsheetIsFilledAcrossItsUpload) {
  CreateDocument("has_10x_format: true");
  ids["table"] = "temp:C:table000";
  ids["row"] = "temp:Crow0000";
  ids["left"] = "temp:Ccol0000";
  ids["right"] = "temp:C:col00001";
  // A cell's id is made of the ids of its row and column: for "right" it is
  // "temp:s:temp:Crow0000;temp:C:col00001". The temporary ids are therefore inside the cell's own
  // id too.
  const auto cell = [&](const std::string& column, const std::string& text) {
    return "sections { id: 'temp:s:" + ids["row"] + ";" + ids[column] +
           "' content { text { text: '" + text + "' } } }";
  };
  // Loads the thread and gives the texts of its cells, sorted, with duplicates kept. The four
  // sections are the table, the row and two columns; the cells come apart from them, in groups.
  const auto shown = [&](const std::string& thread_id) {
    const LoadData::Response screen = Load("bulk_loads { type: THREAD arg0: '" + thread_id + "' }");
    EXPECT_EQ(screen.objects().sections_size(), 4);
    std::multiset<std::string> texts;
    for (const auto& group : screen.objects().document_cell_sections()) {
      for (const Section& loaded : group.cell_sections())
        texts.insert(loaded.content().text().text());
    }
    return texts;
  };
  Edit(R"(sections { id: $table type: TABLE_BODY_TYPE position: "a" }
          sections { id: $row type: TABLE_ROW_TYPE position: "a" parents { ids: $table container_id: $table } }
          sections { id: $left type: TABLE_COL_TYPE position: "a" parents { ids: $table container_id: $table } }
          sections { id: $right type: TABLE_COL_TYPE position: "b" parents { ids: $table container_id: $table } })" +
       cell("left", "1"));
  EXPECT_THAT(shown(ids["new"]), ElementsAre("1"));
  Upload();

  // The editor hasn't heard of the real ids yet.
  Edit(cell("left", "2") + cell("right", "3"));
  // The left cell was "1" before the first upload and is written again under its old id. Had that
  // edit made a new cell, the "1" would still be among the texts below.
  Upload();
  ids["real"] = Stored<Thread>("new").id();
  ASSERT_TRUE(Call<calls::MarkRootIdsChecksummed>("root_ids: $real"));
  EXPECT_THAT(shown(ids["real"]), ElementsAre("2", "3"));
  EXPECT_FALSE(Call<calls::DatabaseIsDirty>("").value().is_dirty());
}

TEST_F(EditorTest, RecordsTheFirstOpeningOnly) {
  ASSERT_TRUE(engine.database->MarkRootIdChecksummed(ids["thread"]));
  // Three calls succeed but give two metrics: "thread" was marked as checksummed and counts as
  // available, "chat" wasn't, and the second opening of "thread" adds nothing.
  for (const std::string name : {"thread", "chat", "thread"}) {
    EXPECT_TRUE(Call<calls::RecordEditorLoad>("thread_id: $" + name));
  }
  EXPECT_THAT(TakeMetrics(), ElementsAre("first_open_available", "first_open_unavailable"));
  CreateDocument();
  EXPECT_FALSE(Call<calls::RecordEditorLoad>("thread_id: $new"));
  EXPECT_FALSE(Call<calls::RecordEditorLoad>("thread_id: $document"));
}

TEST_F(EditorTest, KeepsSnapshots) {
  EXPECT_TRUE(
      Call<calls::GetLocalDocumentSnapshots>("document_id: $document").value().has_snapshots());
  ASSERT_TRUE(Call<calls::SaveLocalDocumentSnapshot>(
      "document_id: $document dom: '<p>' document_data { sections { id: $section } }"));
  const auto snapshots = Call<calls::GetLocalDocumentSnapshots>("document_id: $document")
                             .value()
                             .snapshots()
                             .snapshots();
  ASSERT_EQ(snapshots.size(), 1);
  EXPECT_EQ(snapshots[0].dom(), "<p>");
  EXPECT_EQ(snapshots[0].document_data().sections(0).id(), ids["section"]);

  // Makes the scan fail whatever it is asked for. The call must then fail as well, and not answer
  // with an empty list as though nothing had been saved.
  engine.database.db->fail_scan = [](const std::string&) { return true; };
  EXPECT_FALSE(Call<calls::GetLocalDocumentSnapshots>("document_id: $document"));
}

}  // namespace
}  // namespace syncer
