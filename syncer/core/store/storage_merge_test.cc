// The way of local edits to the service and back.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/service/loopback_service.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ContainsRegex;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// What a person makes offline. The service gives new ids to all but the editor's sections.
const std::string kThread = "temp:A:xyzthread";
const std::string kDocument = "temp:Bdocument";
const std::string kHighlight = "temp:Chighlight";
// Row and column are still known by these ids after an upload. That is why ExpectAllInPlace
// compares with kRow and kColumn themselves, but first reads the real ids of the thread, document,
// highlight and messages.
const std::string kRow = "temp:C:xyzrow";
const std::string kColumn = "temp:C:xyzcolumn";
const std::string kMessage = "temp:Dmessage";
// And while the first upload is under way.
const std::string kLaterRow = "temp:C:xyzlater";
const std::string kLaterMessage = "temp:Dlater";

// Gives text for a DocumentData, to be joined with other sections. The id is made of both parents,
// row first: row 'R' and column 'C' give 'temp:s:R;C', with 'R' and 'C' as parents in the same
// order.
std::string Cell(const std::string& row_id, const std::string& text,
                 const std::string& col_id = kColumn) {
  return "sections { id: 'temp:s:" + row_id + ";" + col_id + "' parents { ids: '" + row_id +
         "' ids: '" + col_id + "' } content { text { text: '" + text + "' } } }";
}

// A store and its service.
struct Client {
  // Stores the object just as given. The dirty and pending marks have to be in it already, as
  // nothing here adds them.
  void Write(const Object& object) {
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(store.storage->Write(object, &changes));
  }
  // Takes the way of the editor instead of writing records. The thread and document ids are looked
  // up anew, so the same call works before and after an upload has replaced them; both objects
  // have to be stored by then.
  void Edit(const std::string& sections) {
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(
        store.storage->UpdateFromEditor(Read<Thread>(kThread).id(), Read<Document>(kDocument).id(),
                                        FromText<DocumentData>(sections), &changes, {}, {}));
  }
  void WriteMessage(const std::string& id, int created_usec) {
    auto message =
        FromText<syncer::Message>("annotation { id: '" + kHighlight +
                                  "' is_last_for_annotation: true } dirty: 8 dirty: 10 dirty: 22");
    message.set_id(id);
    message.set_thread_id(kThread);
    message.set_root_id(kThread);
    // Sets the order of the messages: ExpectAllInPlace lists the one made at 7 before the one made
    // at 8.
    message.set_created_usec(created_usec);
    Write(message);
  }

  void WriteAll(const std::string& payload) {
    ForEachObject(FromText<Payload>(payload),
                  [&](const std::string&, const Type&, const Object& object) {
                    Write(object);
                    return true;
                  });
  }

  // A document with a highlight, a spreadsheet of one cell, and a message about the highlight.
  void CreateOffline() {
    // Thread and document name each other by temporary ids, so whichever is answered first has to
    // be followed in the other. Both come before Edit, which reads them.
    Write(FromText<Thread>("id: '" + kThread + "' document_id: '" + kDocument +
                           "' title: 'Plans' inbox_position: 1 dirty: 6 dirty: 9 dirty: 10"));
    Write(FromText<Document>("id: '" + kDocument + "' thread_id: '" + kThread + "' root_id: '" +
                             kThread + "' dirty: 6"));
    Write(FromText<Section>("id: '" + kHighlight + "' thread_id: '" + kThread + "' document_id: '" +
                            kDocument +
                            "' section_class: CONTROL_CLASS type: CONTROL_HIGHLIGHT_TYPE "
                            "position_path: 'b' dirty: 9"));
    Edit("sections { id: '" + kRow + "' position_path: 'c' } sections { id: '" + kColumn +
         "' position_path: 'd' }" + Cell(kRow, "seven"));
    WriteMessage(kMessage, 7);
  }
  void GoOn() {
    // Whatever is added here hangs on something from CreateOffline: the row has the highlight as
    // its parent, the cell lies in kColumn, and the message is about the highlight. Run between
    // Claim and Merge, it names ids that the answer is about to replace.
    Edit("sections { id: '" + kLaterRow + "' position_path: 'e' parents { ids: '" + kHighlight +
         "' } }" + Cell(kLaterRow, "eight"));
    WriteMessage(kLaterMessage, 8);
  }

  // Returns whether there was anything to send.
  bool Claim(Payload* sent) {
    Changes changes(Source::SAVE_PAYLOADS);
    // The payload is reused from one claim to the next. The client id and the sequence, on the
    // other hand, stay in the client, so that a test can compare them across claims.
    sent->Clear();
    return store.storage->ClaimDirtyObjects(sent, &client_id, &sequence, &changes);
  }
  bool Merge(const Payload& sent, const Payload& answer) {
    Changes changes(Source::SAVE_PAYLOADS);
    return store.storage->UpdateFromSavePayloads(sent, answer, &changes);
  }
  // The service puts the sections into an order of its own.
  Payload Answer(const Payload& sent) {
    Payload answer = service.Put(sent).payloads();
    for (Section& section : *answer.mutable_sections()) {
      // Makes the answer differ from what was sent without changing the order: 'b', 'c' and 'd'
      // become 'b+', 'c+' and 'd+', and a later 'e' still sorts behind them.
      section.set_position_path(section.position_path() + "+");
    }
    return answer;
  }
  void UploadAll() {
    // Ends when a claim finds nothing more to send, so edits left dirty by one merge go out in the
    // next round. A failed ASSERT leaves just this method; the calling test goes on.
    Payload sent;
    while (Claim(&sent)) ASSERT_TRUE(Merge(sent, Answer(sent)));
  }

  // Follows temporary ids.
  template <typename Kind>
  Kind Read(const std::string& id) const {
    Kind object;
    EXPECT_TRUE(store.storage->Read(id, &object, true)) << id;
    return object;
  }
  std::string CellText(const std::string& row_id) const {
    CellChunk chunk;
    if (!store.storage->ReadCellChunk(&chunk, false, Read<Thread>(kThread).id(), row_id)) return "";
    // A second cell here would mean that the row holds one under the old ids and one under the
    // new.
    EXPECT_EQ(chunk.rows(0).cells_size(), 1);
    return chunk.rows(0).cells(0).cell_section().content().text().text();
  }

  // Both have all that CreateOffline and GoOn made, once and under its real ids.
  void ExpectAllInPlace() const {
    // Reading by the old ids also checks that they still lead to the objects.
    const std::string thread = Read<Thread>(kThread).id();
    const std::string document = Read<Document>(kDocument).id();
    const std::string highlight = Read<Section>(kHighlight).id();
    const std::string message = Read<syncer::Message>(kMessage).id();
    const std::string later_message = Read<syncer::Message>(kLaterMessage).id();
    ScanPrefix(store.db.get(), "", [&](const leveldb::Slice& key, const leveldb::Slice&) {
      // The empty prefix walks the whole database, and old ids may be left just in the keys that
      // translate them. kLaterMessage is not in the list, as the first call comes before its
      // upload, when its temporary id is still in use.
      for (const std::string& id : {kThread, kDocument, kMessage, kHighlight}) {
        EXPECT_TRUE(key.starts_with("tempid/") || key.ToString().find(id) == std::string::npos)
            << key.ToString();
      }
      return true;
    });
    EXPECT_THAT(store.Ids("Thread/all"), ElementsAre(thread));
    // ElementsAre wants these ids and no others, in this order, so an index entry left under an
    // old id or a doubled object fails here.
    EXPECT_THAT(store.Ids("Message/" + thread), ElementsAre(message, later_message));
    EXPECT_THAT(store.Ids("Message/annotation/" + highlight), ElementsAre(message, later_message));
    EXPECT_THAT(store.Ids("Section/" + document), ElementsAre(highlight, kRow, kColumn, kLaterRow));
    EXPECT_THAT(store.Ids("Section/child/" + highlight), ElementsAre(kLaterRow));
    EXPECT_EQ(CellText(kRow), "seven");
    EXPECT_EQ(CellText(kLaterRow), "eight");
  }

  SettableClock clock;
  TestStore store;
  LoopbackService service;
  std::string client_id;
  int64_t sequence = 0;
};

TEST(StorageMergeTest, WhatWasMadeOfflineFollowsItsRealIds) {
  Client client;
  client.CreateOffline();
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  // Between claim and merge, so none of it is in sent and the answer says nothing about it.
  client.GoOn();
  ASSERT_TRUE(client.Merge(sent, client.Answer(sent)));
  client.ExpectAllInPlace();

  // What the service doesn't know yet names what it knows.
  ASSERT_TRUE(client.Claim(&sent));
  // The thread was answered in full and must not go out a second time. The later message, row and
  // cell do, and they have to name the real ids that the first answer brought.
  EXPECT_EQ(sent.threads_size(), 0);
  ASSERT_EQ(sent.messages_size(), 1);
  EXPECT_EQ(sent.messages(0).thread_id(), client.Read<Thread>(kThread).id());
  EXPECT_EQ(sent.messages(0).annotation().id(), client.Read<Section>(kHighlight).id());
  ASSERT_EQ(sent.sections_size(), 1);
  EXPECT_EQ(sent.sections(0).document_id(), client.Read<Document>(kDocument).id());
  EXPECT_THAT(sent.sections(0).parents().ids(), ElementsAre(client.Read<Section>(kHighlight).id()));
  ASSERT_EQ(sent.document_cell_sections_size(), 1);
  EXPECT_EQ(sent.document_cell_sections(0).document_id(), client.Read<Document>(kDocument).id());
  ASSERT_TRUE(client.Merge(sent, client.Answer(sent)));
  client.ExpectAllInPlace();
  EXPECT_FALSE(client.Claim(&sent));
  uint64_t combined = 0;
  EXPECT_TRUE(client.store.checksum->Verify(client.store.storage.get(), &combined, ""));
  // Putting an empty payload is a way to ask the service for its own checksum. It has to equal the
  // one that Verify works out from the store.
  EXPECT_EQ(combined, client.service.Put({}).compound_recipe3_checksum());
}

TEST(StorageMergeTest, EditsMadeMeanwhileGoOutNext) {
  Client client;
  client.CreateOffline();
  client.UploadAll();
  // Edits a section and a cell in one go, as the two are merged on different ways:
  // MergeSavedObject for the section, SaveCellRow for the cell.
  const auto edit = [&](const std::string& text, const std::string& local_sequence) {
    client.Edit("sections { id: '" + kRow + "' content { text { text: '" + text +
                "' } } local_sequence: " + local_sequence + " }" + Cell(kRow, text));
  };
  const auto expect_text = [&](const std::string& text) {
    EXPECT_EQ(client.Read<Section>(kRow).content().text().text(), text);
    EXPECT_EQ(client.CellText(kRow), text);
  };
  edit("first", "1");
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  edit("second", "2");
  Payload answer = client.Answer(sent);
  // Not edited locally, so this field has to come from the answer, while the text, dirty again
  // since the claim, has to stay 'second'.
  answer.mutable_sections(0)->set_position("of the service");
  ASSERT_TRUE(client.Merge(sent, answer));
  expect_text("second");
  EXPECT_EQ(client.Read<Section>(kRow).position(), "of the service");
  // The second edit's number has to survive the answer to an upload that was claimed at 1.
  EXPECT_EQ(client.Read<Section>(kRow).local_sequence(), 2);

  ASSERT_TRUE(client.Claim(&sent));
  // The first merge left the text dirty, so the next claim carries the newer one.
  EXPECT_EQ(sent.sections(0).content().text().text(), "second");
  ASSERT_TRUE(client.Merge(sent, client.Answer(sent)));
  EXPECT_FALSE(client.Claim(&sent));
  expect_text("second");
}

TEST(StorageMergeTest, ARowOrColumnStaysOneWhenItGetsItsRealId) {
  // What happens around the merge: nothing more, another edit of the cell under the new or the old
  // ids, a push that arrives before the answer to the same upload, or a push that brings the row
  // before the answer that tells its old id.
  enum Then { kNothing, kEditUnderRealIds, kEditUnderOldIds, kPushOvertakes, kRowOvertakes };
  // The ids that end in zeros are the ones to be replaced, so the three places cover a new id for
  // the row, for the column and for both.
  const std::pair<std::string, std::string> places[] = {
      {"temp:Crow0000", kColumn}, {kLaterRow, "temp:Ccol0000"}, {"temp:Crow0000", "temp:Ccol0000"}};
  for (const auto& [row, column] : places) {
    for (const Then then :
         {kNothing, kEditUnderRealIds, kEditUnderOldIds, kPushOvertakes, kRowOvertakes}) {
      SCOPED_TRACE(row + " " + column + " " + std::to_string(then));
      Client client;
      client.CreateOffline();
      client.UploadAll();
      client.Edit("sections { id: '" + row + "' position: 'r' } sections { id: '" + column +
                  "' position: 'c' }");
      Payload sent;
      ASSERT_TRUE(client.Claim(&sent));
      // Written after the claim: the cell isn't in sent, and it names the old ids when the answer
      // replaces them.
      client.Edit(Cell(row, "early", column));
      Changes changes(Changes::kServiceAnswer);
      const Payload answer = client.Answer(sent);
      if (then == kRowOvertakes) {
        // Another client has the cell first, and what brings it doesn't tell the old ids.
        Payload theirs = answer;
        // With temp_id cleared, position is what tells the row ('r') from the column ('c'). Answer
        // changes position_path but leaves position alone.
        std::map<std::string, std::string> ids;  // by position
        for (Section& section : *theirs.mutable_sections()) {
          section.clear_temp_id();
          ids[section.position()] = section.id();
        }
        Payload cells;
        cells.add_document_cell_sections()->set_thread_id(client.Read<Thread>(kThread).id());
        *cells.mutable_document_cell_sections(0)->mutable_cell_sections() =
            FromText<DocumentData>(Cell(ids["r"], "theirs", ids["c"])).sections();
        // The service gets the other client's cell as well, so that the checksums can agree at the
        // end.
        theirs.MergeFrom(client.service.Put(cells).payloads());
        ASSERT_TRUE(client.store.storage->UpdateFromNetwork(theirs, &changes));
      }
      // After kRowOvertakes the store has the row under both ids, one with 'theirs' and one with
      // 'early', and MergeSavedObject has to make one of them.
      ASSERT_TRUE(client.Merge(sent, answer));
      const std::string real_row = client.Read<Section>(row).id();
      const std::string real_column = client.Read<Section>(column).id();
      if (then == kEditUnderRealIds) client.Edit(Cell(real_row, "late", real_column));
      if (then == kEditUnderOldIds) client.Edit(Cell(row, "late", column));

      ASSERT_TRUE(client.Claim(&sent));
      // One cell, under the real parents: had the row not been joined, there would be two, or one
      // that still names the old ids.
      ASSERT_EQ(sent.document_cell_sections(0).cell_sections_size(), 1);
      EXPECT_THAT(sent.document_cell_sections(0).cell_sections(0).parents().ids(),
                  ElementsAre(real_row, real_column));
      const Payload push = client.Answer(sent);
      // The same payload arrives twice, first as a push and then as the answer. The second time
      // must neither fail nor leave anything to send.
      if (then == kPushOvertakes) {
        ASSERT_TRUE(client.store.storage->UpdateFromNetwork(push, &changes));
      }
      ASSERT_TRUE(client.Merge(sent, push));
      EXPECT_FALSE(client.Claim(&sent));
      // After kRowOvertakes this is 'early' too: the edit made here hasn't been sent yet and so
      // stands against 'theirs'.
      EXPECT_EQ(client.CellText(real_row),
                then == kEditUnderRealIds || then == kEditUnderOldIds ? "late" : "early");
      uint64_t combined = 0;
      EXPECT_TRUE(client.store.checksum->Verify(client.store.storage.get(), &combined, ""));
      EXPECT_EQ(combined, client.service.Put({}).compound_recipe3_checksum());
    }
  }
}

TEST(StorageMergeTest, AMarkKeepsWhatIsEditedUnderIt) {
  struct Case {
    proto::id::Type type;
    std::string edit;
  };
  const std::string preferences =
      "element_preferences { element_config_id: 'e' } "
      "dirty_element_preferences { element_config_id: 'e' keys: 'k' }";
  // The one mark in a case has to carry the other fields named beside it. In the first case, dirty
  // 48 must bring both text and mentions through the merge, although neither has a mark of its
  // own.
  const Case cases[] = {
      {proto::id::MESSAGE, "dirty: 48 text: 'corrected' mentions {}"},
      {proto::id::THREAD, "dirty: 3 deleted: true deletion_id: 'd'"},
      {proto::id::FOLDER_OBJECT, "dirty: 3 deleted: true move_context: true deletion_id: 'd'"},
      {proto::id::FOLDER, "dirty: 37 remove_from_workgroup: true delete_and_archive: true"},
      {proto::id::USER, "dirty: 74 " + preferences},
      {proto::id::COMPANY, "dirty: 60 " + preferences},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.edit);
    Client client;
    // Finds the payload's list for the type, so that one text serves the six cases, as in
    // "messages { id: '...' dirty: 1 }".
    const std::string list = PayloadList(c.type)->name();
    const std::string id = " { id: '" + TestId(c.type, 1) + "' ";
    client.WriteAll(list + id + "dirty: 1 }");
    Payload sent;
    ASSERT_TRUE(client.Claim(&sent));
    // Writes the record as an edit after the claim would leave it: the mark that was sent is now
    // pending, and the new one is dirty.
    client.WriteAll(list + id + "pending: 1 " + c.edit + " }");
    // The answer has none of the edited fields. If it simply replaced the record, the edit would
    // be gone from the claim below.
    ASSERT_TRUE(client.Merge(sent, FromText<Payload>(list + id + "sequence: 1 }")));
    ASSERT_TRUE(client.Claim(&sent));
    EXPECT_EQ(sent.ShortDebugString(),
              FromText<Payload>(list + id + "sequence: 1 " + c.edit + " }").ShortDebugString());
  }
}

// Each case: what is made, and what is done with it while that is on its way.
TEST(StorageMergeTest, NothingStaysBehindUnderAReplacedId) {
  // The ids to be replaced all end in 'parent', so that the two searches at the end can find what
  // is left of them.
  const std::string folder = "folders { id: 'temp:Oparent' full_path: 'temp:Oparent' dirty: 1 }";
  const auto workgroup = [](const std::string& folder_id) {
    return "workgroups { id: 'temp:Rparent' folder_id: '" + folder_id + "' dirty: 1 }";
  };
  // Used twice: once where the folder is answered itself, and once where its real id is known just
  // from the workgroup's answer, so that FollowWorkgroupFolder has to update these.
  const std::string in_folder =
      "folder_objects { id: 'temp:Qin' folder_id: 'temp:Oparent' root_id: 'temp:Oparent' "
      "  object_id: 'AAAAA000001' position: 'a' dirty: 1 }"
      "invited_folder_members { id: 'temp:Xin' folder_id: 'temp:Oparent' dirty: 1 }"
      "folder_members { id: 'temp:Pin' folder_id: 'temp:Oparent' dirty: 1 }";
  const std::pair<std::string, std::string> cases[] = {
      {folder, in_folder + "folders { id: 'temp:Ochild' parent_id: 'temp:Oparent' dirty: 1 }"},
      {folder,
       "folder_objects { id: 'temp:Qstar' folder_id: 'AAAAO000001' object_id: 'temp:Oparent' "
       "dirty: 1 }"},
      {folder, "workgroups { id: 'temp:Rlater' folder_id: 'temp:Oparent' dirty: 1 }"},
      {folder, "folders { id: 'AAAAO000001' parent_id: 'temp:Oparent' dirty: 10 }"},
      // The child gets its real id first.
      {folder + "folders { id: 'temp:Ochild' dirty: 1 }",
       "folders { id: 'temp:Ochild' parent_id: 'temp:Oparent' pending: 1 dirty: 10 }"},
      // The service makes the workgroup's folder.
      {workgroup("temp:Oparent"),
       in_folder + "workgroup_members { id: 'temp:Sme' workgroup_id: 'temp:Rparent' user_id: "
                   "'AAAAE000000' dirty: 1 }"
                   "folder_workgroups { id: 'temp:flink' workgroup_id: 'temp:Rparent' folder_id: "
                   "'temp:Oparent' dirty: 1 }"},
      {workgroup("AAAAO000001"), "folders { id: 'AAAAO000001' workgroup_id: 'temp:Rparent' }"},
      {workgroup("AAAAO000001"),
       "users { id: 'AAAAE000000' workgroup_observations { workgroup_id: 'temp:Rparent' } dirty: "
       "46 }"},
      {"threads { id: 'temp:Aparent' dirty: 1 }",
       "threads { id: 'temp:Aparent' inbox_record { snippet_message { thread_id: 'temp:Aparent' } "
       "} "
       "pending: 1 dirty: 17 }"},
      {"sections { id: 'temp:Cparent' dirty: 1 }",
       "messages { id: 'temp:Dcomment' annotation { id: 'temp:Cparent' } dirty: 1 }"
       "documents { id: 'AAAAB000001' annotation_metadatas { metadatas { annotation_id: "
       "'temp:Cparent' } } dirty: 16 }"},
  };
  for (const auto& [made, meanwhile] : cases) {
    SCOPED_TRACE(meanwhile);
    Client client;
    client.WriteAll(made);
    Payload sent;
    ASSERT_TRUE(client.Claim(&sent));
    // Names the old id while the upload is on its way, so the merge has to find and change it.
    client.WriteAll(meanwhile);
    ASSERT_TRUE(client.Merge(sent, client.Answer(sent)));

    ScanPrefix(client.store.db.get(), kIndexPrefix,
               [](const leveldb::Slice& key, const leveldb::Slice&) {
                 EXPECT_THAT(key.ToString(), Not(HasSubstr("parent")));
                 return true;
               });
    client.store.storage->ReadAllObjects(
        [](const Type&, const leveldb::Slice&, const Object& object) {
          // The field temp_id may keep the old id, so a 'p' before '_id' doesn't match. As
          // workgroup_id also has a 'p' there, 'group' is allowed separately. So folder_id,
          // full_path and workgroup_id are caught, and temp_id is not.
          EXPECT_THAT(object.ShortDebugString(),
                      Not(ContainsRegex("([^p]|group)_(id|path): \"temp:.parent")));
        },
        "");
  }
}

TEST(StorageMergeTest, AnAnswerMeetsTheStoredCopy) {
  struct Case {
    std::string stored;
    std::string answer;
    std::string result;
  };
  const Case cases[] = {
      // Nothing of it was on its way: the newer one stands.
      {"sequence: 5 title: 'stored'", "sequence: 5 title: 'answer'", "sequence: 5 title: 'stored'"},
      {"sequence: 6 title: 'stored'", "sequence: 5 title: 'answer'", "sequence: 6 title: 'stored'"},
      {"sequence: 5 title: 'stored'", "sequence: 6 title: 'answer'",
       "sequence: 6 title: 'answer' source: SAVE_PAYLOADS"},
      {"sequence: 5 title: 'sent' pending: 6", "sequence: 5 title: 'answer'",
       "sequence: 5 title: 'answer' source: SAVE_PAYLOADS"},
      {"sequence: 6 title: 'sent' pending: 6", "sequence: 5 title: 'answer'",
       "sequence: 5 title: 'answer' source: SAVE_PAYLOADS"},
      // Edited since.
      {"sequence: 5 title: 'later' dirty: 6 pending: 6 pending: 9",
       "sequence: 6 title: 'answer' inbox_position: 7",
       "sequence: 6 title: 'later' inbox_position: 7 dirty: 6 source: SAVE_PAYLOADS"},
      {"workgroup_entities { workgroup_id: 'later' } dirty: 36 pending: 36",
       "sequence: 1 workgroup_entities { workgroup_id: 'answer' }",
       "sequence: 1 workgroup_entities { workgroup_id: 'later' } dirty: 36 source: SAVE_PAYLOADS"},
      // Emptied since.
      {"dirty: 6 pending: 6", "sequence: 1 title: 'answer'",
       "sequence: 1 dirty: 6 source: SAVE_PAYLOADS"},
  };
  Client client;
  const std::string id = "id: '" + TestId(proto::id::THREAD, 1) + "' ";
  // The cases share one id, and each starts by writing its own stored copy over the result of the
  // one before.
  for (const Case& c : cases) {
    SCOPED_TRACE(c.stored + " meets " + c.answer);
    client.Write(FromText<Thread>(id + c.stored));
    // Nothing is given as sent, so there is nothing to revert and the result comes from the merge
    // alone.
    EXPECT_TRUE(client.Merge({}, FromText<Payload>("threads { " + id + c.answer + " }")));
    EXPECT_EQ(client.Read<Thread>(TestId(proto::id::THREAD, 1)).ShortDebugString(),
              FromText<Thread>(id + c.result).ShortDebugString());
  }
  // The service went back in time once.
  ASSERT_EQ(client.store.delegate.metrics.size(), 1u);
  EXPECT_EQ(client.store.delegate.metrics[0].first, "save_payloads_older_sequence_number_error");
}

TEST(StorageMergeTest, AnUploadWithoutAnswerIsRepeated) {
  Client client;
  client.CreateOffline();
  // Whether an edit was on its way already makes no difference to the service.
  const auto content = [](const Payload& payload) {
    std::string text = payload.DebugString();
    // The search goes on from the place of the replacement, which no longer has the word in it, so
    // the loop ends.
    for (size_t at = 0; (at = text.find("pending: ", at)) != std::string::npos;) {
      text.replace(at, 9, "dirty: ");
    }
    return text;
  };
  Payload first;
  ASSERT_TRUE(client.Claim(&first));
  const std::string client_id = client.client_id;
  EXPECT_EQ(client_id.size(), 32u);
  for (const bool process_ended : {true, false, true}) {
    SCOPED_TRACE(process_ended);
    // What was claimed is pending and wouldn't be claimed again by itself. Opening the store anew
    // has to release it just as RestorePendingObjects does in a running one.
    if (process_ended) {
      client.store.Reopen();
    } else {
      EXPECT_TRUE(client.store.storage->RestorePendingObjects());
    }
    // The sequence has to grow even though the clock goes back, so it can't be the time alone.
    client.clock.Advance(-1000000);
    const int64_t last_sequence = client.sequence;
    Payload again;
    EXPECT_TRUE(client.Claim(&again));
    EXPECT_EQ(content(again), content(first));
    // Has to come back after the store is reopened too, so it can't live in memory only.
    EXPECT_EQ(client.client_id, client_id);
    EXPECT_GT(client.sequence, last_sequence);
  }
}

TEST(StorageMergeTest, MarkersOfWhatIsGoneGo) {
  Client client;
  // Markers without anything behind them: an id of a message that isn't stored, a text that is no
  // id, a cell and a row.
  for (const std::string& key : {DirtyKey(kMessage), DirtyKey("no such kind"),
                                 DirtyKey("s:ROW;COL"), DirtyChunkKey(kThread, kRow)}) {
    ASSERT_TRUE(client.store.db->Put(leveldb::WriteOptions(), key, "").ok());
  }
  Payload sent;
  EXPECT_FALSE(client.Claim(&sent));
  EXPECT_EQ(sent.ByteSizeLong(), 0u);
  // The first claim removes the markers. That the second one writes nothing shows that they are
  // gone and not looked at again on each claim.
  const int writes = client.store.db->writes();
  EXPECT_FALSE(client.Claim(&sent));
  EXPECT_EQ(client.store.db->writes(), writes);
}

// Each read and each write of an upload fails once.
TEST(StorageMergeTest, NoFailureLosesAnEdit) {
  for (const bool reads : {false, true}) {
    std::string failed = "first";
    // Round n lets the read or write numbered n fail, counting from 0. The loop ends with the
    // first round that has fewer of them than that, as failed then stays empty.
    for (int failing = 0; !failed.empty() && !::testing::Test::HasFailure(); ++failing) {
      Client client;
      client.CreateOffline();
      failed.clear();
      int count = 0;
      // Failures are counted in Claim and Merge alone; the edits of GoOn and the checks at the end
      // run undisturbed.
      bool uploading = true;
      client.store.db->fail_read = [&](const std::string& key) {
        // The service notices a wrong checksum, and sends again what it is about.
        if (!reads || !uploading || key.starts_with("checksum/")) return false;
        if (count++ == failing) failed = "read of " + key;
        // True for a single call. With failing at 0, the first call raises count to 1 and fails;
        // the second raises it to 2 and goes through.
        return count == failing + 1;
      };
      client.store.db->fail_write = [&](int) {
        if (reads || !uploading) return false;
        if (count++ == failing) failed = "write " + std::to_string(failing);
        return count == failing + 1;
      };
      Payload sent;
      const bool claimed = client.Claim(&sent);
      const bool claim_failed = !failed.empty();
      uploading = false;
      client.GoOn();
      uploading = true;
      const bool merged = claimed && client.Merge(sent, client.Answer(sent));
      uploading = false;

      SCOPED_TRACE(failed);
      // A failure during the merge has to show in its result. One that hit the claim is already
      // used up, so if the claim went through all the same, the merge has to succeed.
      EXPECT_EQ(merged, claimed && (claim_failed || failed.empty()));
      // Wherever the failure hit, releasing what is pending and uploading again has to end in the
      // same state as an undisturbed run, with nothing lost or doubled.
      EXPECT_TRUE(client.store.storage->RestorePendingObjects());
      client.UploadAll();
      client.ExpectAllInPlace();
    }
  }
}

// What it refused to make is deleted; everything else waits for the service's next version.
TEST(StorageMergeTest, WhatTheServiceIgnoresIsNotRepeated) {
  Client client;
  client.CreateOffline();
  client.UploadAll();
  // A new message, and edits to a row and a cell that the service has already: without an answer,
  // the first is deleted and the others just lose their pending marks.
  client.WriteMessage(kLaterMessage, 8);
  client.Edit("sections { id: '" + kRow + "' content { text { text: 'new' } } }" +
              Cell(kRow, "new"));
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  // Made after the claim, so the refusal doesn't concern it: the position has to stay dirty while
  // the content is given up.
  client.Edit("sections { id: '" + kRow + "' position: 'z' }");
  ASSERT_TRUE(client.Merge(sent, {}));

  EXPECT_TRUE(client.Read<syncer::Message>(kLaterMessage).deleted());
  EXPECT_EQ(client.CellText(kRow), "new");
  ASSERT_TRUE(client.Claim(&sent));
  EXPECT_EQ(sent.messages_size() + sent.document_cell_sections_size(), 0);
  ASSERT_EQ(sent.sections_size(), 1);
  EXPECT_FALSE(sent.sections(0).deleted());
  // Content would be listed here too if the merge had made pending fields dirty again instead of
  // clearing them.
  EXPECT_THAT(sent.sections(0).dirty(), ElementsAre(Section::kPositionFieldNumber));
}

TEST(StorageMergeTest, ANewObjectEditedSinceIsNotRefusedWithTheOld) {
  Client client;
  client.WriteAll("messages { id: '" + kMessage + "' text: 'frist' dirty: 1 dirty: 8 }");
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  // The record as it is after a claim and a further edit: 1 and 8 are on their way, 48 is new.
  client.WriteAll("messages { id: '" + kMessage +
                  "' text: 'first' pending: 1 pending: 8 dirty: 48 }");
  ASSERT_TRUE(client.Merge(sent, {}));

  ASSERT_TRUE(client.Claim(&sent));
  EXPECT_FALSE(sent.messages(0).deleted());
  // The service has yet to see the message, so the marks of the first attempt have to go out
  // together with the new one.
  EXPECT_THAT(sent.messages(0).dirty(), ElementsAre(1, 8, 48));
  // Nothing was edited between this claim and the merge, so now the missing answer does count as a
  // refusal.
  ASSERT_TRUE(client.Merge(sent, {}));
  EXPECT_TRUE(client.Read<syncer::Message>(kMessage).deleted());
  EXPECT_FALSE(client.Claim(&sent));
}

TEST(StorageMergeTest, WhatIsNoCellIsLeftOut) {
  Client client;
  client.CreateOffline();
  client.UploadAll();
  // Row, sequence and checksum are filled in, so that in the second and third case it is the id
  // alone that makes the cell unusable.
  const std::string parents =
      "parents { ids: '" + kRow + "' ids: '" + kRow + "' } sequence: 9 part_checksum: 9";
  for (const std::string& cell : {std::string(), "id: 's' " + parents, "id: 's:' " + parents}) {
    SCOPED_TRACE(cell);
    const auto payload =
        FromText<Payload>("document_cell_sections { thread_id: '" +
                          client.Read<Thread>(kThread).id() + "' cell_sections { " + cell + " } }");
    Changes changes(Changes::kServiceAnswer);
    // Succeeds, as these cells have no temporary id and so nothing sent from here is waiting for
    // them.
    EXPECT_TRUE(client.Merge({}, payload));
    EXPECT_TRUE(client.store.storage->UpdateFromNetwork(payload, &changes));
    EXPECT_EQ(client.CellText(kRow), "seven");
  }
  EXPECT_EQ(ID::GetRowId("s"), "");

  // A cell whose answer can't be used goes out again.
  client.Edit(Cell(kLaterRow, "eight"));
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  Payload answer = client.Answer(sent);
  // The temporary id is left in, which tells that a sent cell was meant. The merge therefore
  // returns false instead of passing over it.
  answer.mutable_document_cell_sections(0)->mutable_cell_sections(0)->clear_id();
  EXPECT_FALSE(client.Merge(sent, answer));
  EXPECT_TRUE(client.Claim(&sent));
}

// To take the objects for ignored would delete them.
TEST(StorageMergeTest, AnswersThatDoNotFitTheirIdsAreAskedForAgain) {
  Client client;
  client.CreateOffline();
  Payload sent;
  ASSERT_TRUE(client.Claim(&sent));
  Payload answer = client.Answer(sent);
  // Both answers keep their temporary ids, so the message and the document count as answered and
  // are not reverted, although neither answer can be stored.
  answer.mutable_messages(0)->set_id(TestId(proto::id::USER, 1));
  answer.mutable_documents(0)->set_id("no such kind");
  EXPECT_FALSE(client.Merge(sent, answer));
  // An answer that fits is merged even though the call as a whole returns false.
  EXPECT_FALSE(ID::IsTempId(client.Read<Thread>(kThread).id()));
  EXPECT_FALSE(client.Read<syncer::Message>(kMessage).deleted());
  EXPECT_EQ(client.store.Get(ObjectKey(TestId(proto::id::USER, 1))), std::nullopt);

  ASSERT_TRUE(client.store.storage->RestorePendingObjects());
  client.GoOn();
  // The message and the document go out a second time here and get usable answers, so in the end
  // nothing is missing or doubled.
  client.UploadAll();
  client.ExpectAllInPlace();
}

TEST(StorageMergeTest, AnUnchangedDocumentKeepsItsThumbnail) {
  Client client;
  client.store.storage->EnableThumbnailParcels();
  const std::string id = TestId(proto::id::DOCUMENT, 1);
  const auto payload = FromText<Payload>("documents { id: '" + id + "' sequence: 5 } parcels { " +
                                         "type: THUMBNAIL key: '" + id + "' data: 'image' }");
  Changes changes(Changes::kServiceAnswer);
  ASSERT_TRUE(client.store.storage->UpdateFromNetwork(payload, &changes));
  // The same version again, with nothing pending: MergeSavePayloadsObjects returns nullptr, and
  // MergeSavedObject ends before it comes to DeleteDereferencedParcels.
  ASSERT_TRUE(client.Merge({}, payload));
  Parcel parcel;
  EXPECT_TRUE(client.store.storage->ReadParcel(Parcel::THUMBNAIL, &parcel, id));
}

}  // namespace
}  // namespace syncer::testing
