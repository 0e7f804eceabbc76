/*
 * Runs load requests through the handler against the store of a signed-in user and compares the
 * answers. LoadDataTest holds the helpers: a test pushes records as text, in which $name stands
 * for an entry of the shared ids map, then calls Load and looks at objects, lists, parcels and the
 * downloads left in the store. Names have to be set in ids before the text that uses them is
 * expanded. LoadCellsTest builds on it with a document of two tables for the tests of spreadsheet
 * cells.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/base/id.h"
#include "syncer/core/store/keys.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using testing::TestId;
using Ids = std::vector<std::string>;

// An object that was not found is answered without fields, so it shows up here as an empty string.
template <typename Records>
Ids IdsOf(const Records& records) {
  Ids ids;
  for (const auto& record : records) ids.push_back(record.id());
  return ids;
}

Ids ListNames(const LoadData::Response& response) {
  Ids names;
  for (const auto& index : response.indexes()) names.push_back(index.name());
  return names;
}

// The test ids from one number to the other, upwards or downwards.
Ids Numbered(proto::id::Type type, int from, int to) {
  // Both ends are included, and equal ends give one id. The first id is put in here, so the loop
  // steps before it adds: 3 to 1 gives 3, 2, 1.
  Ids ids = {TestId(type, from)};
  while (from != to) ids.push_back(TestId(type, from < to ? ++from : --from));
  return ids;
}

// Each test starts with the records of SignedInUser and no downloads pending, so Downloads shows
// just what the test itself caused.
class LoadDataTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  LoadDataTest() { ForgetDownloads(); }

  // Pushes a payload's text once for each number from 0. In it $it and $other are the ids of that
  // number and the two types; <N> rises with it from 1000, and <R> falls from 9999.
  void PushMany(int count, proto::id::Type type, const std::string& text,
                proto::id::Type other_type = proto::id::THREAD) {
    std::string payload;
    for (int i = 0; i < count; ++i) {
      ids["it"] = TestId(type, i);
      ids["other"] = TestId(other_type, i);
      std::string one = text;
      // Both numbers keep four digits for the counts used here, so they sort alike as text and as
      // numbers.
      for (const auto& [mark, number] : {std::pair{"<N>", 1000 + i}, {"<R>", 9999 - i}}) {
        // Both marks are three characters long, hence the 3 below. The loop ends because the
        // digits put in contain no mark.
        for (size_t at; (at = one.find(mark)) != std::string::npos;) {
          one.replace(at, 3, std::to_string(number));
        }
      }
      payload += ids.Expand(one);
    }
    Push(payload);
  }

  void PutParcel(Parcel_Type type, const std::string& key, const std::string& data) {
    Parcel parcel;
    parcel.set_data(data);
    ASSERT_TRUE(engine.database.db->Put({}, ParcelKey(type, key), parcel.SerializeAsString()).ok());
  }

  // Storing a document asks for its thumbnail already.
  void ForgetDownloads() {
    proto::api::GetParcelsRequest request;
    engine.database->ReadParcelDownloads(&request);
    for (const Parcel& parcel : request.parcels()) {
      const std::string key = ParcelDownloadKey(parcel.type(), parcel.key(), parcel.version());
      // The constructor could not hold this loop itself, since ASSERT_TRUE needs a function that
      // returns void.
      ASSERT_TRUE(engine.database.db->Delete({}, key).ok());
    }
  }

  // Each as "type key version".
  Ids Downloads() {
    proto::api::GetParcelsRequest request;
    engine.database->ReadParcelDownloads(&request);
    Ids lines;
    for (const Parcel& parcel : request.parcels()) {
      lines.push_back(std::to_string(parcel.type()) + " " + parcel.key() + " " + parcel.version());
    }
    return lines;
  }

  LoadData::Response OpenDocument(const std::string& more = "") {
    // Without this mark the section list of the document is refused and no sections come.
    EXPECT_TRUE(engine.database->MarkRootIdChecksummed(ids["thread"]));
    return Load("bulk_loads { type: THREAD arg0: $thread } " + more);
  }
};

// Repeats are dropped: two requests each for the thread and the absent one give two answers. The
// absent thread comes as a record without an id, and the odd ids in the second list add no thread
// or section.
TEST_F(LoadDataTest, AnswersEachObjectOnceAndTheAbsentWithoutFields) {
  ids["absent"] = TestId(proto::id::THREAD, 1);
  const auto response = Load(R"(object_ids: [$thread, $absent, $thread, $absent, $section]
                                object_ids: ["", "x", "s:a;b", "navigation:home", "temp:zzz"])");
  EXPECT_THAT(IdsOf(response.objects().threads()), ElementsAre(ids["thread"], ""));
  ASSERT_THAT(response.objects().sections(), SizeIs(1));
  const Section& section = response.objects().sections(0);
  EXPECT_EQ(section.content().text().text(), "By train");
  // Makes sure that the stored section has a checksum, or its absence from the answer would prove
  // nothing.
  ASSERT_TRUE(Stored<Section>("section").has_part_checksum());
  EXPECT_FALSE(section.has_root_id() || section.has_part_checksum());
}

TEST_F(LoadDataTest, WhatAsksForNothingGetsNothing) {
  auto request = testing::FromText<LoadData::Request>(
      R"(bulk_loads { type: INBOX_SCROLL } bulk_loads { type: TASKS } fragment_collection_ids: "a")");
  request.add_bulk_loads()->set_type(static_cast<LoadData::Request::BulkLoad::Type>(7));
  // The empty debug text shows that no field was set; the write count shows that the request left
  // nothing in the store either, such as a parcel download.
  const int writes = engine.database.db->writes();
  EXPECT_EQ(Load(request).DebugString(), "");
  EXPECT_EQ(engine.database.db->writes(), writes);
}

// The push plants ids of the wrong kind: a user as the thread's document and a thread as a
// contact. The loops then give each screen ids that mostly do not fit it, among them an empty one
// and one in the form of a cell id.
TEST_F(LoadDataTest, FollowsNoRecordOfAnotherKind) {
  Push(R"(threads { id: $thread document_id: $friend }
          folders { id: $sidebar generated_sidebar {
              sidebar_items { object_type: CONTACT object_id: $chat } } })");
  for (const std::string type : {"THREAD", "SIDEBAR", "FOLDER", "WORKGROUP"}) {
    for (const std::string id : {"$me", "$thread", "$message", "$entry", "''", "'s:a;b'"}) {
      const auto response = Load("bulk_loads { type: " + type + " arg0: " + id + " }");
      EXPECT_THAT(response.objects().sections(), IsEmpty()) << type << " " << id;
    }
  }
}

// The same request succeeds first, which shows that the failing scan causes the refusal. The list
// is left out altogether rather than sent without the unread section.
TEST_F(LoadDataTest, SectionsThatCannotAllBeListedAreRefused) {
  ASSERT_TRUE(engine.database->MarkRootIdChecksummed(ids["thread"]));
  const std::string request = "index_ids: 'Section/" + ids["document"] + "'";
  EXPECT_EQ(Load(request).indexes_size(), 1);
  engine.database.db->fail_scan = [&](const std::string& key) {
    return key.ends_with(ids["section"]);
  };
  EXPECT_EQ(Load(request).indexes_size(), 0);
}

// Ids 0 to 1001 are 1002 messages. Without the mobile flag all are answered; with it 1000 are, and
// the followup request names exactly the other two. The members of the chat still come in the same
// answer, although the messages have reached the limit.
TEST_F(LoadDataTest, PagesCountedObjectsForMobileOnly) {
  LoadData::Request request;
  for (const std::string& id : Numbered(proto::id::MESSAGE, 0, 1001)) request.add_object_ids(id);
  request.add_object_ids(ids["chat"]);
  request.add_bulk_loads()->set_type(LoadData::Request::BulkLoad::INBOX);
  request.add_index_ids("ThreadMember/" + ids["chat"]);
  EXPECT_THAT(Load(request).objects().messages(), SizeIs(1002));

  request.set_mobile(true);
  const auto response = Load(request);
  EXPECT_THAT(response.objects().messages(), SizeIs(1000));
  EXPECT_THAT(response.followup_request().object_ids(),
              ::testing::ElementsAreArray(Numbered(proto::id::MESSAGE, 1000, 1001)));
  EXPECT_THAT(response.objects().thread_members(), SizeIs(2));
}

// Each text has 70000 characters. The document's own section and three of the five come, which is
// 210000 characters of pushed text, and the last two go into the followup. The rising <N> in the
// position path fixes which ones are last.
TEST_F(LoadDataTest, PagesALargeDocumentBySize) {
  PushMany(5, proto::id::SECTION,
           "sections { id: $it root_id: $thread document_id: $document position_path: 'b<N>'"
           "content { text { text: '" +
               std::string(70000, 'x') + "' } } }");
  const auto response = OpenDocument("mobile: true");
  EXPECT_THAT(response.objects().sections(), SizeIs(1 + 3));
  EXPECT_THAT(response.followup_request().object_ids(),
              ::testing::ElementsAreArray(Numbered(proto::id::SECTION, 3, 4)));
}

TEST_F(LoadDataTest, AnswersParcelsAndAsksForTheMissing) {
  ElementResourceManifest manifest;
  manifest.set_resources_sequence(7);
  PutParcel(Parcel::THUMBNAIL, "picture", "text");
  PutParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, "good", manifest.SerializeAsString());
  // A lone 0xff byte cannot be parsed as a message, so this parcel is answered with its key and no
  // data.
  PutParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, "bad", "\xff");
  auto request = testing::FromText<LoadData::Request>(ids.Expand(R"(
      parcels { type: THUMBNAIL key: "picture" }
      parcels { type: ELEMENT_RESOURCE_MANIFEST key: "good" }
      parcels { type: ELEMENT_RESOURCE_MANIFEST key: "bad" }
      parcels { type: ELEMENT_RESOURCE_MANIFEST key: "temp:xnew" }
      parcels { type: THUMBNAIL key: "temp:Bnew" }
      parcels { type: CANNED_SECTIONS key: "absent" })"));
  request.add_parcels()->set_type(static_cast<Parcel_Type>(1));
  const auto response = Load(request);
  Ids parcels;
  for (const Parcel& parcel : response.parcels()) {
    parcels.push_back(parcel.key() + "=" + parcel.data());
  }
  // One entry for each parcel of the request, in its order. Those not stored come without their
  // key, and the manifest under a temporary id gets an empty array.
  EXPECT_THAT(parcels, ElementsAre("picture=text", "good=[null,null,null,null,7]", "bad=", "=[]",
                                   "=", "=", "="));
  // Of the parcels answered without data, only the canned sections are asked for; the temporary
  // id, the manifest that cannot be parsed and the parcel without a key are not.
  EXPECT_THAT(Downloads(), ElementsAre("3 absent 0"));
}

// <R> falls, so thread 0 has position 9999 and stands first. The list holds 47 entries, the 45
// pushed and two of the setup, while records come for the first 30 only. The last value, 1000, is
// from the setup: the pushed threads go down to 9955.
TEST_F(LoadDataTest, TheInboxListsAllAndBringsTheFirstThreads) {
  PushMany(
      45, proto::id::THREAD,
      "threads { id: $it inbox_position: <R> inbox_record { snippet_picture_user_ids: $other }}",
      proto::id::USER);
  const auto response = Load("bulk_loads { type: INBOX }");
  EXPECT_EQ(IdsOf(response.objects().threads()), Numbered(proto::id::THREAD, 0, 29));
  EXPECT_THAT(response.objects().users(), SizeIs(30));
  const auto& inbox = response.indexes(0);
  ASSERT_THAT(inbox.entries(), SizeIs(47));
  EXPECT_TRUE(inbox.numeric());
  EXPECT_EQ(inbox.entries(0).sort_value(), "9999");
  EXPECT_EQ(inbox.entries(46).sort_value(), "1000");
  EXPECT_FALSE(Load("index_ids: 'Thread/starred'").indexes(0).has_numeric());
}

// The first three counts lie above the limits to show them: of 25 signals 20 come, of 10 folders
// 8, of 105 members 100. The three user requests all come. Falling <R> values put number 0 first
// among the signals and folders.
TEST_F(LoadDataTest, ListsBringTheirFirstObjects) {
  ids["company"] = TestId(proto::id::COMPANY, 0);
  PushMany(25, proto::id::SIGNAL, "signals { id: $it display_usec: <R> }");
  PushMany(10, proto::id::FOLDER, "folders { id: $it is_root_shared_folder: true affinity: <R> }");
  PushMany(105, proto::id::COMPANY_MEMBER, "company_members { id: $it company_id: $company }");
  PushMany(3, proto::id::USER_REQUEST, "user_requests { id: $it }");
  const auto response = Load("index_ids: ['Signal/all', 'UserRequest/all', 'CompanyMember/" +
                             ids["company"] + "'] bulk_loads { type: ALL_DOCUMENTS }");
  EXPECT_EQ(IdsOf(response.objects().signals()), Numbered(proto::id::SIGNAL, 0, 19));
  EXPECT_EQ(IdsOf(response.objects().folders()), Numbered(proto::id::FOLDER, 0, 7));
  EXPECT_THAT(response.objects().company_members(), SizeIs(100));
  EXPECT_THAT(response.objects().user_requests(), SizeIs(3));
  EXPECT_THAT(ListNames(response), ::testing::IsSupersetOf({"Workgroup/all", "Thread/shared"}));
}

// All 40 entries come, but only the first 36 bring their thread, document and thumbnail. One
// thumbnail is stored, that of document 0, so 35 of the 36 are asked for.
TEST_F(LoadDataTest, AFolderBringsItsFirstTargetsWithThumbnails) {
  PushMany(40, proto::id::THREAD, "threads { id: $it document_id: $other }", proto::id::DOCUMENT);
  PushMany(40, proto::id::FOLDER_OBJECT,
           "folder_objects { id: $it folder_id: $desktop object_id: $other position: 'a<R>' }");
  PutParcel(Parcel::THUMBNAIL, TestId(proto::id::DOCUMENT, 0), "picture");
  const auto response = Load("bulk_loads { type: FOLDER arg0: $desktop }");
  ASSERT_THAT(response.objects().folder_objects(), SizeIs(40));
  EXPECT_THAT(response.objects().threads(), SizeIs(36));
  EXPECT_THAT(response.objects().documents(), SizeIs(36));
  EXPECT_THAT(response.parcels(), SizeIs(36));
  EXPECT_THAT(Downloads(), SizeIs(35));

  // The next page: entries where there are any, else threads.
  ids["plain"] = TestId(proto::id::THREAD, 0);
  const std::string scroll = "bulk_loads { type: FOLDER_GRID_SCROLL } object_ids: $plain ";
  // With an entry id present the thread $plain is passed over. Without one, as in the check after
  // this, the thread is used and its document 0 leads to the stored picture.
  EXPECT_THAT(IdsOf(Load(scroll + "object_ids: $entry").objects().documents()),
              ElementsAre(ids["document"]));
  EXPECT_EQ(Load(scroll).parcels().at(0).data(), "picture");
}

TEST_F(LoadDataTest, TheSidebarBringsAllThatItShows) {
  ids["company"] = TestId(proto::id::COMPANY, 0);
  ids["twin"] = TestId(proto::id::USER, 1);
  ids["group"] = TestId(proto::id::WORKGROUP, 0);
  // The entry $hidden is sent, but the folder it points to, $trash, is not among the folders
  // expected below.
  ids["star"] = TestId(proto::id::FOLDER_OBJECT, 1);
  ids["hidden"] = TestId(proto::id::FOLDER_OBJECT, 2);
  Push(R"(users { id: $me sidebar_folder_id: $sidebar starred_folder_id: $starred
                  company_data { id: $company } accounts { user_id: $twin } }
          users { id: $twin } companies { id: $company }
          workgroups { id: $group folder_id: $desktop }
          folders { id: $sidebar generated_sidebar { recent_items { object_id: $archive } } }
          folder_objects { id: $star folder_id: $starred object_id: $thread position: "a" }
          folder_objects { id: $hidden folder_id: $sidebar object_id: $trash position: "a"
                           visibility: HIDE })");
  const auto response = Load("bulk_loads { type: SIDEBAR arg0: $me }");
  const Payload& objects = response.objects();
  EXPECT_THAT(IdsOf(objects.users()), ElementsAre(ids["me"], ids["twin"], ids["friend"]));
  EXPECT_THAT(IdsOf(objects.companies()), ElementsAre(ids["company"]));
  EXPECT_THAT(IdsOf(objects.folders()),
              ElementsAre(ids["desktop"], ids["sidebar"], ids["archive"], ids["starred"]));
  EXPECT_THAT(IdsOf(objects.folder_objects()), ElementsAre(ids["star"], ids["hidden"]));
  EXPECT_THAT(IdsOf(objects.threads()), ElementsAre(ids["thread"], ids["chat"]));
  EXPECT_THAT(response.parcels(), IsEmpty());
  // Three lists that do not depend on the user's folders, then the entries of the starred and the
  // sidebar folder, recent contacts, contacts by affinity and the invited address book. $twin has
  // no sidebar folder and gets just the first three.
  EXPECT_THAT(response.indexes(), SizeIs(8));
  EXPECT_THAT(ListNames(Load("bulk_loads { type: SIDEBAR arg0: $twin }")),
              ElementsAre("Signal/all", "Workgroup/all", "UserRequest/all"));
}

// The workgroup's thread list comes first because LoadWorkgroup loads it before the folder, and
// its sort value is the inbox position. $chat is only listed; the one thread record comes through
// the folder $personal.
TEST_F(LoadDataTest, AWorkgroupBringsItsThreadListAndItsFolder) {
  ids["group"] = TestId(proto::id::WORKGROUP, 0);
  Push(R"(workgroups { id: $group folder_id: $personal }
          threads { id: $chat inbox_position: 5
                    workgroup_entities { workgroup_id: $group self_is_member: true } })");
  const auto response = Load("bulk_loads { type: WORKGROUP_INBOX arg0: $group }");
  EXPECT_EQ(response.indexes().at(0).entries().at(0).sort_value(), "5");
  EXPECT_THAT(IdsOf(response.objects().threads()), ElementsAre(ids["thread"]));
  EXPECT_THAT(TakeMetrics(), ElementsAre("open_workgroup"));
}

TEST_F(LoadDataTest, SectionsComeOnlyOfADocumentThatIsWhole) {
  const std::string list = "Section/" + ids["document"];
  // The thread is not marked as checksummed yet, so the section list is missing from the answer
  // instead of coming empty.
  const auto refused = Load("bulk_loads { type: THREAD arg0: $thread }");
  EXPECT_THAT(ListNames(refused), ::testing::Not(::testing::Contains(list)));
  EXPECT_THAT(refused.objects().sections(), IsEmpty());

  const auto response = OpenDocument();
  EXPECT_THAT(IdsOf(response.objects().sections()), ElementsAre(ids["section"]));
  EXPECT_THAT(IdsOf(response.objects().folders()), ElementsAre(ids["personal"]));
  // ElementsAre fixes the order, which is that of the calls in LoadThread: document, messages,
  // members, folder entries, signals.
  EXPECT_THAT(
      ListNames(response),
      ElementsAre(list, "Message/" + ids["thread"], "ThreadMember/" + ids["thread"],
                  "FolderObject/object/" + ids["thread"], "Signal/thread/" + ids["thread"]));

  // The mark was made for $thread alone. A document moved to a guest thread, or to a thread with a
  // temporary id, has its sections listed without one.
  ids["guest"] = TestId(proto::id::THREAD, 1);
  Push("threads { id: $guest is_guest: true }");
  for (const std::string& thread_id : {ids["guest"], ID::NewTempId(proto::id::THREAD)}) {
    Document document = Stored<Document>("document");
    document.set_thread_id(thread_id);
    engine.database.Store(document);
    EXPECT_THAT(LoadedIds(list), ElementsAre(ids["section"])) << thread_id;
  }
}

// The two elements name different configs. The manifest of config 0 is stored with empty data and
// answered as an empty array; that of config 1 is absent and asked for.
TEST_F(LoadDataTest, ADocumentBringsItsElements) {
  PushMany(2, proto::id::SECTION,
           R"(sections { id: $it root_id: $thread document_id: $document type: ELEMENT_BODY_TYPE
                         content { element_body { element_config_id: $other } } })",
           proto::id::ELEMENT_CONFIG);
  PutParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, TestId(proto::id::ELEMENT_CONFIG, 0), "");
  const auto response = OpenDocument();
  EXPECT_THAT(response.objects().element_configs(), SizeIs(2));
  EXPECT_EQ(response.parcels().at(0).data(), "[]");
  EXPECT_THAT(Downloads(), ElementsAre("2 " + TestId(proto::id::ELEMENT_CONFIG, 1) + " 0"));
}

// Of the three members only the stranger's user record is sent. The mobile flag stands inside the
// bulk load this time, so LoadThread skips the messages.
TEST_F(LoadDataTest, MembersBringOnlyStrangers) {
  ids["stranger"] = TestId(proto::id::USER, 1);
  ids["member"] = TestId(proto::id::THREAD_MEMBER, 1);
  Push(R"(users { id: $stranger name: "Cy" }
          thread_members { id: $member thread_id: $chat user_id: $stranger })");
  const auto response = Load("bulk_loads { type: THREAD arg0: $chat mobile: true }");
  EXPECT_THAT(response.objects().thread_members(), SizeIs(3));
  EXPECT_THAT(IdsOf(response.objects().users()), ElementsAre(ids["stranger"]));
  EXPECT_THAT(response.objects().messages(), IsEmpty());
}

TEST_F(LoadDataTest, ChoosesTheWindowOfMessages) {
  PushMany(200, proto::id::MESSAGE,
           "messages { id: $it thread_id: $thread created_usec: <N> sent_sequence: <N> }");
  // With a window of 30, last seen 189 in a channel asks for 159 to 219, cut to 199. Last seen 124
  // is the furthest place that a search depth of 76 reaches and gives 94 to 154; 123 is one beyond
  // it and falls back to the newest 30. A document ignores the place last seen. A message to show
  // takes precedence over it: 100 gives 70 to 130, 5 is cut at 0, and 500, which does not exist,
  // leads to the newest.
  const struct {
    const char* thread_class;
    int last_seen, shown;  // numbers of messages; -1 is none
    int newest, oldest;
  } cases[] = {
      {"DOCUMENT", 150, -1, 199, 170}, {"DOCUMENT", 0, 5, 35, 0},
      {"CHANNEL", 189, 100, 130, 70},  {"CHANNEL", 189, 500, 199, 170},
      {"CHANNEL", 189, -1, 199, 159},  {"CHANNEL", 124, -1, 154, 94},
      {"CHANNEL", 123, -1, 199, 170},
  };
  for (const auto& c : cases) {
    Push("threads { id: $thread thread_class: " + std::string(c.thread_class) +
         " seen_message_sequence: " + std::to_string(1000 + c.last_seen) + " }");
    ids["shown"] = c.shown < 0 ? "" : TestId(proto::id::MESSAGE, c.shown);
    const auto response = Load("bulk_loads { type: THREAD_COPY arg0: $thread arg1: $shown }");
    EXPECT_EQ(IdsOf(response.objects().messages()),
              Numbered(proto::id::MESSAGE, c.newest, c.oldest))
        << c.thread_class << " " << c.last_seen << " " << c.shown;
  }
}

TEST_F(LoadDataTest, FindsTheMessageToShowByAReplacedId) {
  ASSERT_TRUE(Call<calls::SendMessage>("message { thread_id: $thread text: 'First' }"));
  // Taken before the upload, so this is still the temporary id.
  ids["shown"] = LoadedIds("Message/" + ids["thread"]).at(0);
  Upload();
  PushMany(40, proto::id::MESSAGE,
           "messages { id: $it thread_id: $thread created_usec: 900000000000<N> }");
  const auto response = Load("bulk_loads { type: THREAD arg0: $thread arg1: $shown }");
  // The large creation times place the 40 pushed messages after the sent one. Falling back to the
  // newest 30 would not reach it, so finding it at the end shows that the old id was resolved.
  EXPECT_EQ(IdsOf(response.objects().messages()).back(), Stored<Message>("shown").id());
}

// Of the four messages in the conversation, the one asked for comes first, then the newest two;
// message 1 is left out.
TEST_F(LoadDataTest, ACommentBringsTheEndOfItsConversation) {
  PushMany(4, proto::id::MESSAGE,
           "messages { id: $it thread_id: $thread created_usec: <N> annotation { id: 'note' } }");
  ids["first"] = TestId(proto::id::MESSAGE, 0);
  const auto response = Load("bulk_loads { type: MESSAGE_LIST_SCROLL } object_ids: $first");
  EXPECT_THAT(
      IdsOf(response.objects().messages()),
      ElementsAre(ids["first"], TestId(proto::id::MESSAGE, 3), TestId(proto::id::MESSAGE, 2)));
  EXPECT_THAT(ListNames(response), ElementsAre("Message/annotation/note"));
}

// Two tables of 75 rows with three cells each, of which the last is deleted. The table that stands
// second in the document is the first tab.
class LoadCellsTest : public LoadDataTest {
 protected:
  LoadCellsTest() {
    std::string payload;
    for (int column = 0; column < 3; ++column) {
      ids["column"] = Column(column);
      payload += ids.Expand("sections { id: $column root_id: $thread document_id: $document }");
    }
    for (int table = 0; table < 2; ++table) {
      ids["table"] = Table(table);
      payload += ids.Expand(
          "sections { id: $table root_id: $thread document_id: $document type: TABLE_BODY_TYPE "
          "content { table_body { tab_position: '" +
          std::string(table == 0 ? "b" : "a") + "' } } }");
      // Rows are numbered through both tables: 0 to 74 in the first, 75 to 149 in the second.
      for (int row = 75 * table; row < 75 * (table + 1); ++row) {
        ids["row"] = Row(row);
        payload += ids.Expand(R"(
            sections { id: $row root_id: $thread document_id: $document type: TABLE_ROW_TYPE
                       position_path: $row parents { container_id: $table } }
            document_cell_sections {
                thread_id: $thread document_id: $document spreadsheet_id: $table)");
        for (int column = 0; column < 3; ++column) {
          ids["cell"] = Cell(row, column);
          ids["column"] = Column(column);
          payload += ids.Expand(
              " cell_sections { id: $cell root_id: $thread parents { ids: [$row, $column] }");
          // Deleted cells are not answered, which is why the expected rows below end with column
          // 1.
          payload += column == 2 ? " deleted: true }" : " }";
        }
        payload += " } ";
      }
    }
    Push(payload);
  }

  static std::string Table(int number) { return TestId(proto::id::SECTION, number, "Tab"); }
  static std::string Row(int number) { return TestId(proto::id::SECTION, number, "Row"); }
  static std::string Column(int number) { return TestId(proto::id::SECTION, number, "Col"); }
  static std::string Cell(int row, int column) { return "s:" + Row(row) + ";" + Column(column); }

  // For each table that came with the document: its first and its last cell.
  Ids OpenedCells(const std::string& layout) {
    Push("documents { id: $document root_id: $thread thread_id: $thread " + layout + " }");
    const auto response = OpenDocument();
    Ids ends;
    for (const auto& table : response.objects().document_cell_sections()) {
      ends.push_back(table.cell_sections().at(0).id());
      ends.push_back(table.cell_sections().rbegin()->id());
    }
    return ends;
  }

  Ids RequestedCells(const std::string& rows_and_columns) {
    const auto response = Load("cell_section_loads { thread_id: $thread " + rows_and_columns + "}");
    return IdsOf(response.objects().document_cell_sections().at(0).cell_sections());
  }
};

TEST_F(LoadCellsTest, ADocumentBringsItsFirstHundredRows) {
  EXPECT_THAT(OpenedCells(""), IsEmpty());
  // Rows 0 to 99: the 75 of the first table and 25 of the second.
  EXPECT_THAT(OpenedCells("has_10x_format: true"),
              ElementsAre(Cell(0, 0), Cell(74, 1), Cell(75, 0), Cell(99, 1)));
  // The second table is the first tab, so its 75 rows are taken before rows 0 to 24 of the other.
  // The answer still starts with the first table, because LoadFirstRows groups the rows by
  // container id.
  EXPECT_THAT(OpenedCells("has_10x_format: true miniapp_mode { type: SPREADSHEET }"),
              ElementsAre(Cell(0, 0), Cell(24, 1), Cell(75, 0), Cell(149, 1)));
}

TEST_F(LoadCellsTest, MoreCellsComeByRowAndColumnAlsoUnderReplacedIds) {
  ids["a"] = Row(120);
  ids["b"] = Row(3);
  ids["column"] = Column(1);
  // The absent row is skipped, and the others come in the order asked for, 120 before 3.
  EXPECT_THAT(RequestedCells("row_ids: [$a, 'absent', $b]"),
              ElementsAre(Cell(120, 0), Cell(120, 1), Cell(3, 0), Cell(3, 1)));
  EXPECT_THAT(RequestedCells("row_ids: [$a, $b] col_ids: $column"),
              ElementsAre(Cell(120, 1), Cell(3, 1)));

  ASSERT_TRUE(engine.database.db->Put({}, TempIdKey("temp:Crow"), ids["a"]).ok());
  ASSERT_TRUE(engine.database.db->Put({}, TempIdKey("temp:Ccolumn"), ids["column"]).ok());
  // The column matches because LoadCellSections adds the real id next to the temporary one; the
  // cells themselves name only real ids.
  EXPECT_THAT(RequestedCells("row_ids: 'temp:Crow' col_ids: 'temp:Ccolumn'"),
              ElementsAre(Cell(120, 1)));
  EXPECT_EQ(LoadedById<Section>("temp:Crow").id(), ids["a"]);
}

}  // namespace
}  // namespace syncer
