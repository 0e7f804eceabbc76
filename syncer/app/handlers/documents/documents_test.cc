#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using testing::TestId;

class DocumentsTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  Thread Create(const std::string& request) {
    ids["new"] = Call<calls::CreateDocument>(request).value().thread_id();
    return Stored<Thread>("new");
  }
};

TEST_F(DocumentsTest, ANewDocumentIsWholeAtOnce) {
  const Thread thread = Create("title: 'Notes' miniapp_mode_type: NONE at_end: true");
  const Document document = StoredById<Document>(thread.document_id());
  EXPECT_EQ(thread.id().size(), 42u);
  EXPECT_EQ(thread.id().substr(0, 10), "temp:A:" + document.shard_chars());
  EXPECT_EQ(thread.inbox_record().ShortDebugString(),
            R"(effective_title: "Untitled" miniapp_mode_type: NONE)");
  EXPECT_EQ(document.title(), "Notes");
  EXPECT_EQ(document.theme().type(), proto::threads::Theme::STORMGLOW_THEME);
  EXPECT_EQ(document.country_code(), "");
  EXPECT_FALSE(document.has_miniapp_mode());
  const auto members = Listed<ThreadMember>("ThreadMember/" + thread.id());
  ASSERT_EQ(members.size(), 1u);
  EXPECT_EQ(members[0].level(), proto::threads::ThreadMemberEnum::PARTICIPANT);
  EXPECT_EQ(Listed<FolderObject>("FolderObject/folder/" + ids["personal"]).back().object_id(),
            thread.id());
  EXPECT_EQ(engine.database.Ids("Thread/all").front(), thread.id());
  EXPECT_THAT(TakeMetrics(), ElementsAre("create_document folder_id=" + ids["personal"]));
  EXPECT_FALSE(Call<calls::CreateDocument>("folder_id: $chat"));
}

TEST_F(DocumentsTest, TheFolderDecidesWhereElseItIsFiled) {
  ids["company"] = TestId(proto::id::COMPANY, 1);
  ids["group"] = TestId(proto::id::WORKGROUP, 1);
  ids["link"] = TestId(proto::id::FOLDER_WORKGROUP, 1);
  ids["member"] = TestId(proto::id::FOLDER_MEMBER, 1);
  ids["site"] = TestId(proto::id::FOLDER, 1);
  ids["child"] = TestId(proto::id::FOLDER, 2);
  Push(
      R"(users { id: $me desktop_folder_id: $desktop starred_folder_id: $starred personal_folder_id: $personal
                  archive_folder_id: $archive company_id: $company company_data { id: $company } }
          folders { id: $site folder_type: SHARED full_path: $site }
          folders { id: $child folder_type: SHARED full_path: $site parent_id: $site }
          folder_workgroups { id: $link root_id: $site folder_id: $site workgroup_id: $group }
          workgroups { id: $group company_id: $company company_privacy_settings { privacy_type: OPEN company_mode: EDIT } })");
  const struct {
    const char* pushed;
    std::string folder;
    std::vector<std::string> filed_in;
    bool personal;
  } cases[] = {
      {"", "desktop", {"desktop"}, true},
      {"companies { id: $company domain_sharing_folder_id: $site }",
       "desktop",
       {"desktop", "site"},
       false},
      {"", "starred", {"starred", "personal"}, true},
      {"", "child", {"child", "archive"}, false},
      {"folder_members { id: $member root_id: $site folder_id: $site user_id: $me }",
       "child",
       {"child"},
       false},
      {"users { id: $me starred_folder_id: $starred }", "starred", {"starred"}, true},
  };
  for (const auto& test : cases) {
    Push(test.pushed);
    const Thread thread = Create("folder_id: $" + test.folder);
    std::multiset<std::string> expected, folders;
    for (const std::string& name : test.filed_in) expected.insert(ids[name]);
    for (const auto& entry : Listed<FolderObject>("FolderObject/object/" + thread.id()))
      folders.insert(entry.folder_id());
    EXPECT_EQ(folders, expected) << test.folder << " " << test.pushed;
    EXPECT_EQ(thread.personal(), test.personal);
    EXPECT_EQ(thread.inbox_record().snippet_picture_user_ids_size(), test.personal ? 0 : 1);
  }
}

TEST_F(DocumentsTest, ANewDocumentTakesAfterItsFolderAndItsAuthor) {
  ids["team"] = TestId(proto::id::FOLDER, 1);
  Push(R"(users { id: $me user_preferences { default_theme { type: BYLINE_THEME } } }
          folders { id: $team folder_type: SHARED notification_level: HIDDEN
                    notification_settings { show_in_inbox: false } })");
  for (int i = 3; i >= 0; --i) {
    ids["member"] = TestId(proto::id::FOLDER_MEMBER, i);
    ids["user"] = ids["user" + std::to_string(i)] = TestId(proto::id::USER, i);
    Push("folder_members { id: $member root_id: $team folder_id: $team user_id: $user }");
  }
  const Thread thread = Create("folder_id: $team");
  EXPECT_THAT(thread.inbox_record(),
              HasFields(ids.Expand("snippet_picture_user_ids: [$me, $user1, $user2]")));
  EXPECT_THAT(StoredById<Document>(thread.document_id()),
              HasFields("theme { type: BYLINE_THEME }"));
  EXPECT_THAT(Listed<ThreadMember>("ThreadMember/" + thread.id()),
              ElementsAre(HasFields(R"(folder_notification_level: HIDDEN
                                       folder_notification_settings { show_in_inbox: false })")));
}

TEST_F(DocumentsTest, SettingsAreMarkedInOrder) {
  ASSERT_TRUE(Call<calls::UpdateDocument>(
      R"(document_id: $document title: "New" theme {} miniapp_mode {} local_time_offset: 60
      saving_enabled: false show_outline: true show_page_dividers: true print_options {} local_time_offset_updated_sec: 9
      disable_edits_state {} country_code: "us" country_code_ever_changed: true)"));
  const Document document = Stored<Document>("document");
  EXPECT_THAT(document.dirty(), ElementsAre(20, 17, 7, 18, 12, 23, 35, 36, 25, 26, 31));
  EXPECT_EQ(document.local_time_offset(), 60);
  EXPECT_EQ(Stored<Thread>("thread").inbox_record().effective_title(), "New");
  EXPECT_THAT(Stored<Thread>("thread").dirty(), ElementsAre());
}

TEST_F(DocumentsTest, DeletesByAReplacedId) {
  ids["new_document"] = Create("").document_id();
  Upload();
  TakeMetrics();
  ASSERT_TRUE(Call<calls::DeleteDocument>("document_id: $new_document"));
  EXPECT_THAT(TakeMetrics(),
              ElementsAre("delete_document document_id=" + Stored<Document>("new_document").id() +
                          " thread_id=" + Stored<Thread>("new").id()));
  EXPECT_THAT(Stored<Document>("new_document"), HasFields("deleted: true dirty: [3]"));
  EXPECT_THAT(Stored<Thread>("new").dirty(), ElementsAre(10));
  EXPECT_FALSE(Stored<Thread>("new").has_document_id());
  EXPECT_THAT(engine.database.Ids("FolderObject/folder/" + ids["personal"]),
              ElementsAre(ids["entry"]));
}

TEST_F(DocumentsTest, TicksASection) {
  for (const auto& [request, checked] :
       {std::pair{"", true}, {"checked: true", true}, {"", false}}) {
    ASSERT_TRUE(
        Call<calls::ToggleSectionCheckedState>(std::string("section_id: $section ") + request));
    Upload();
    EXPECT_EQ(Stored<Section>("section").attributes().checked(), checked);
  }
}

}  // namespace
}  // namespace syncer
