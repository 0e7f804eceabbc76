/*
 * Drives Storage::UpdateFromEditor with edits written as protobuf text, then reads the store back
 * to see what was kept, which fields were marked and what was refused. The fixture puts its
 * sections into one thread and one document, and its Edit helper passes on the list of stored
 * sections when paths are to be updated. Store, clock and change log last through a test, so its
 * steps build on each other. Two tests compare the number of database writes before and after, to
 * show that an edit led to none.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

const std::string kThread = TestId(proto::id::THREAD, 1);
const std::string kDocument = TestId(proto::id::DOCUMENT, 1);

std::string SectionId(int number) { return TestId(proto::id::SECTION, number); }

class StorageEditorTest : public ::testing::Test {
 protected:
  // A failed ASSERT leaves only this function; the test that called it goes on.
  void Store(const Object& object) { ASSERT_TRUE(store_.storage->Write(object, &changes_)); }
  // The ids are set after the text is parsed, so they win over any given in fields.
  void StoreSection(int number, const std::string& fields) {
    Section section = FromText<Section>(fields);
    section.set_id(SectionId(number));
    section.set_document_id(kDocument);
    section.set_thread_id(kThread);
    Store(section);
  }

  // With update_paths the list is read before the edit, so sections that the edit itself adds are
  // missing from it. Without it the list is empty and no paths are worked out.
  bool Edit(const std::string& sections, bool update_paths = false) {
    proto::rollouts::RolloutState rollouts;
    rollouts.set_syncer_position_path_update(update_paths);
    const std::vector<std::string> section_ids =
        update_paths ? store_.Ids("Section/" + kDocument) : std::vector<std::string>();
    return store_.storage->UpdateFromEditor(kThread, kDocument, FromText<DocumentData>(sections),
                                            &changes_, section_ids, rollouts);
  }

  // EXPECT, because ASSERT can only stand in a function that returns void.
  Section Read(const std::string& id) const {
    Section section;
    EXPECT_TRUE(store_.storage->Read(id, &section, true)) << id;
    return section;
  }
  std::string Path(int number) const { return Read(SectionId(number)).position_path(); }

  static std::vector<int> Marks(const Section& section) {
    return {section.dirty().begin(), section.dirty().end()};
  }

  // Members are built in this order and destroyed in reverse, so the clock is there before the
  // store and outlasts it. It reads 1500000000000000 until a test advances it.
  SettableClock clock_;
  TestStore store_;
  Changes changes_{Changes::kServiceAnswer};
};

// Both a plain section and a cell are new here, and new content needs a real thread and document.
// The second call has a document's id in place of the thread's: it is the type of the id that
// counts, not just that there is one.
TEST_F(StorageEditorTest, WhatWouldBelongToNoDocumentIsRefused) {
  for (const std::string& id : {SectionId(1), "s:" + SectionId(2) + ";" + SectionId(3)}) {
    const auto edit = FromText<DocumentData>("sections { id: '" + id + "' position: 'a' }");
    EXPECT_FALSE(store_.storage->UpdateFromEditor(kThread, "", edit, &changes_, {}, {}));
    EXPECT_FALSE(store_.storage->UpdateFromEditor(kDocument, kDocument, edit, &changes_, {}, {}));
  }
  EXPECT_TRUE(changes_.empty(false));
}

// The marks 99 and 98 from the editor are dropped before the merge. Mark 8 was there already and
// isn't added twice; the others follow in the order of their field numbers. local_sequence is
// merged but gets no mark.
TEST_F(StorageEditorTest, AnEditMarksWhatItSets) {
  StoreSection(1, R"(sequence: 5 merged_state: NETWORK position: 'a' dirty: 8
                     content { text { text: 'old' } table_column { width: 2 } }
                     edited_by_user_ids: 'ann')");
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(1) + "'" + R"( sequence: 5 dirty: 99 pending: 98
      position: 'b' type: LIST_TYPE content { text { text: 'new' } } local_sequence: 7
      edited_by_user_ids: 'bob' })"));
  const Section section = Read(SectionId(1));
  EXPECT_THAT(Marks(section), ElementsAre(8, 9, 12, 31));
  EXPECT_TRUE(section.pending().empty());
  // A message replaces the stored one whole, so table_column is gone. A repeated field is appended
  // to instead, which is why both users are there below.
  EXPECT_EQ(section.content().ShortDebugString(), "text { text: \"new\" }");
  EXPECT_EQ(section.position(), "b");
  EXPECT_EQ(section.local_sequence(), 7);
  EXPECT_THAT(section.edited_by_user_ids(), ElementsAre("ann", "bob"));
  EXPECT_EQ(section.sequence(), 5);
  EXPECT_EQ(section.merged_state(), MergedState::LOCAL);
  // Only a section that was not stored before gets a creation time.
  EXPECT_FALSE(section.has_created_usec());
  EXPECT_EQ(section.updated_usec(), 1500000000000000);
  EXPECT_TRUE(store_.Get(DirtyKey(SectionId(1))));
}

// The editor still names the parent by its temporary id. Both the parent list and container_id are
// resolved before paths are computed; otherwise the parent would not be found and the path would
// be "c" instead of "p-c".
TEST_F(StorageEditorTest, ALateEditFindsItsReplacedParent) {
  StoreSection(1, "position: 'p' position_path: 'p'");
  ASSERT_TRUE(
      store_.db->Put(leveldb::WriteOptions(), TempIdKey("temp:Clist00"), SectionId(1)).ok());
  ASSERT_TRUE(
      Edit("sections { id: '" + SectionId(2) +
               "' position: 'c' parents { ids: 'temp:Clist00' container_id: 'temp:Clist00' } }",
           true));
  EXPECT_EQ(Path(2), "p-c");
  EXPECT_EQ(Read(SectionId(2)).parents().container_id(), SectionId(1));
  EXPECT_THAT(store_.Ids("Section/child/" + SectionId(1)), ElementsAre(SectionId(2)));
}

// The second edit names only a position, so it must keep the text of the first while its "late"
// replaces "early". Both have to end up in the same cell, not in two.
TEST_F(StorageEditorTest, TwoEditsOfOneCellBothCount) {
  const std::string cell = "sections { id: 's:" + SectionId(1) + ";" + SectionId(2) + "' ";
  // First a new cell, then a stored one.
  for (const std::string text : {"one", "two"}) {
    ASSERT_TRUE(Edit(cell + "position: 'early' content { text { text: '" + text + "' } } }" + cell +
                     "position: 'late' }"));
    CellChunk chunk;
    ASSERT_TRUE(store_.storage->ReadCellChunk(&chunk, false, kThread, SectionId(1)));
    ASSERT_EQ(chunk.rows(0).cells_size(), 1);
    EXPECT_EQ(chunk.rows(0).cells(0).cell_section().content().text().text(), text);
    EXPECT_EQ(chunk.rows(0).cells(0).cell_section().position(), "late");
  }
}

// An id, a sequence and marks are no edit. With paths switched on, a computed path would itself
// count as one and create an empty section, so it is left out when the section is also not among
// the document's.
TEST_F(StorageEditorTest, AMereIdGetsNoPath) {
  const int writes = store_.db->writes();
  EXPECT_TRUE(Edit("sections { id: '" + SectionId(1) + "' sequence: 3 dirty: 8 }", true));
  EXPECT_EQ(store_.db->writes(), writes);
}

// The editor's sequence is dropped when it equals the stored one, or when it is older and the
// stored state is neither missing nor NETWORK. In the other cases it replaces the stored one, even
// when it is greater. With nothing stored to compare with, it is taken as it is.
TEST_F(StorageEditorTest, TheServiceLearnsWhichVersionWasEdited) {
  struct Case {
    const char* stored;
    int edited;
    int result;
  };
  const Case cases[] = {
      {"sequence: 5 merged_state: NETWORK", 5, 5},
      {"sequence: 5 merged_state: NETWORK", 4, 4},
      {"sequence: 5 merged_state: LOCAL", 4, 5},
      {"sequence: 5 merged_state: MERGED_FROM_LOCAL", 4, 5},
      {"sequence: 5", 4, 4},
      {"sequence: 5 merged_state: LOCAL", 6, 6},
      {"", 4, 4},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.stored + std::string(" edited at ") + std::to_string(c.edited));
    // Stored anew for each case, since an edit leaves the section in the state LOCAL.
    StoreSection(1, c.stored);
    // The modified field makes this an edit; a sequence alone would not be written.
    ASSERT_TRUE(Edit("sections { id: '" + SectionId(1) +
                     "' modified: true sequence: " + std::to_string(c.edited) + " }"));
    EXPECT_EQ(Read(SectionId(1)).sequence(), c.result);
  }
}

// The cell comes between its row and its column, and names both by ids that this same call
// introduces. Plain sections and cells are collected apart, so their order in the edit doesn't
// matter.
TEST_F(StorageEditorTest, OneCallAddsSectionsAndCells) {
  const std::string row = "temp:C:AAArow";
  const std::string column = "temp:C:AAAcolumn";
  const std::string cell = "temp:s:" + row + ";" + column;
  ASSERT_TRUE(Edit("sections { id: '" + row + "' sequence: 3 type: TABLE_ROW_TYPE }" +
                   "sections { id: '" + cell + "' content { text { text: 'seven' } } }" +
                   "sections { id: '" + column + "' type: TABLE_COL_TYPE }"));
  const Section section = Read(row);
  EXPECT_EQ(section.thread_id(), kThread);
  EXPECT_EQ(section.document_id(), kDocument);
  // The 3 that the editor sent is cleared, because the section is new to the store.
  EXPECT_FALSE(section.has_sequence());
  EXPECT_EQ(section.created_usec(), 1500000000000000);
  CellChunk chunk;
  ASSERT_TRUE(store_.storage->ReadCellChunk(&chunk, false, kThread, row));
  ASSERT_EQ(chunk.rows(0).cells_size(), 1);
  EXPECT_EQ(chunk.rows(0).cells(0).col_id(), column);
  EXPECT_THAT(Marks(chunk.rows(0).cells(0).cell_section()), ElementsAre(12));
  // Cells don't get the thread and document ids that new plain sections are given.
  EXPECT_FALSE(chunk.rows(0).cells(0).cell_section().has_document_id());
  EXPECT_TRUE(store_.Get(DirtyChunkKey(kThread, row)));
}

// Calls UpdateFromEditor directly, since Edit passes the real ids. The section must be listed
// under the real document and the row marked under the real thread; under the old ids neither
// would be found.
TEST_F(StorageEditorTest, EditsFollowANewDocumentToItsRealIds) {
  const std::string thread = "temp:A:AAA1";
  const std::string document = "temp:B1";
  store_.db->Put({}, TempIdKey(thread), kThread);
  store_.db->Put({}, TempIdKey(document), kDocument);
  const DocumentData edit = FromText<DocumentData>(
      "sections { id: 'temp:C:AAAnew' position: 'a' } sections { id: 's:" + SectionId(1) + ";" +
      SectionId(2) + "' modified: true }");
  ASSERT_TRUE(store_.storage->UpdateFromEditor(thread, document, edit, &changes_, {}, {}));
  EXPECT_THAT(store_.Ids("Section/" + kDocument), ElementsAre("temp:C:AAAnew"));
  EXPECT_TRUE(store_.Get(DirtyChunkKey(kThread, SectionId(1))));
}

TEST_F(StorageEditorTest, WhatSaysNothingOrCannotBeASectionIsNotWritten) {
  StoreSection(1, "sequence: 5 merged_state: LOCAL");
  const std::string user = TestId(proto::id::USER, 7);
  Store(FromText<User>("id: '" + user + "' name: 'Ann'"));
  // The first four change nothing: one is empty, the others carry only ids and sequences. The rest
  // are skipped for their ids: one is a user's, and three are shorter than 11 characters, such as
  // "s:a;b" with 5. A skipped section is no failure, so each call returns true.
  const std::string edits[] = {
      "",
      "sections { id: '" + SectionId(1) + "' sequence: 5 local_sequence: 6 }",
      "sections { id: '" + SectionId(2) + "' sequence: 5 local_sequence: 6 }",
      "sections { id: 's:" + SectionId(1) + ";COLUMN' sequence: 5 }",
      "sections { id: '" + user + "' modified: true }",
      "sections { id: 's:a;b' modified: true }",
      "sections { id: 'temp:C:' modified: true }",
      "sections { modified: true }",
  };
  const int writes = store_.db->writes();
  for (const std::string& edit : edits) EXPECT_TRUE(Edit(edit)) << edit;
  EXPECT_EQ(store_.db->writes(), writes);

  // The good ones of the same edit are kept.
  EXPECT_TRUE(Edit(edits[4] + "sections { id: '" + SectionId(3) + "' modified: true }"));
  EXPECT_TRUE(Read(SectionId(3)).modified());
}

// The first edit says nothing and leaves the section new, so the second still gives it its
// document. The third finds the result of the second in memory, though nothing is stored yet, and
// so keeps the position.
TEST_F(StorageEditorTest, ASectionMayComeTwice) {
  const std::string id = "temp:C:AAAsection";
  ASSERT_TRUE(Edit("sections { id: '" + id + "' sequence: 1 }" + "sections { id: '" + id +
                   "' position: 'a' } sections { id: '" + id + "' modified: true }"));
  const Section section = Read(id);
  EXPECT_EQ(section.document_id(), kDocument);
  EXPECT_EQ(section.position(), "a");
  EXPECT_THAT(Marks(section), ElementsAre(8, 19));
}

// Section 3 lists the table and then the row as parents, and the path is built from the innermost
// outwards: "x", "m-x", "b-m-x".
TEST_F(StorageEditorTest, PathsFollowTheSectionsThatMove) {
  // A table in the document, a row in the table, a text in the row, and a text beside the table.
  StoreSection(1, "type: TABLE_BODY_TYPE position: 'b' position_path: 'b' sequence: 1");
  StoreSection(2,
               "type: TABLE_ROW_TYPE position: 'm' position_path: 'b-m' sequence: 1 parents { "
               "ids: '" +
                   SectionId(1) + "' container_id: '" + SectionId(1) + "' }");
  StoreSection(3, "position: 'x' position_path: 'b-m-x' sequence: 1 parents { ids: '" +
                      SectionId(1) + "' ids: '" + SectionId(2) + "' container_id: '" +
                      SectionId(1) + "' }");
  StoreSection(4, "position: 'c' position_path: 'c' sequence: 1");

  // Typing moves nothing, and so is no reason to upload at once.
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(3) + "' content { text { text: 'x' } } }", true));
  EXPECT_EQ(Path(3), "b-m-x");
  EXPECT_THAT(Marks(Read(SectionId(3))), ElementsAre(12));

  // The row can hold sections, so moving it makes the call look at the others in its container,
  // the table. Section 3 is one of them and gets an edit of its own.
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(2) + "' position: 'n' }", true));
  EXPECT_EQ(Path(2), "b-n");
  EXPECT_EQ(Path(3), "b-n-x");
  // 12 is left from the typing above; 21 comes from the new path.
  EXPECT_THAT(Marks(Read(SectionId(3))), ElementsAre(12, 21));
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(1) + "' position: 'd' }", true));
  EXPECT_THAT((std::vector{Path(1), Path(2), Path(3), Path(4)}),
              ElementsAre("d", "d-n", "d-n-x", "c"));
  EXPECT_THAT(store_.Ids("Section/" + kDocument),
              ElementsAre(SectionId(4), SectionId(1), SectionId(2), SectionId(3)));
  // Section 4 has no parents, so no move of a container reaches it.
  EXPECT_THAT(Marks(Read(SectionId(4))), IsEmpty());

  // Out of the table, and a new one into it.
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(3) + "' position: 'a' parents {} }" +
                       "sections { id: 'temp:C:AAAnew' position: 'z' parents { ids: '" +
                       SectionId(1) + "' } }",
                   true));
  // An empty parents message still counts as set and replaces the stored one, so the path is the
  // position alone.
  EXPECT_EQ(Path(3), "a");
  EXPECT_EQ(Read("temp:C:AAAnew").position_path(), "d-z");

  // Without the flag the editor's word stands.
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(3) + "' position_path: 'q' }"));
  EXPECT_EQ(Path(3), "q");
}

// The edit names no position, so the path is worked out from the stored one. It comes to "b" again
// and is left out of the edit.
TEST_F(StorageEditorTest, ADeletedSectionComesBackToItsPlace) {
  StoreSection(1, "position: 'b' position_path: 'b' deleted: true");
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(1) + "' deleted: false }", true));
  EXPECT_EQ(Path(1), "b");
}

// Sections 1 and 2 are each other's parent, and 3 is its own. From 1 the path takes in 2 and stops
// when it meets 1 again, giving "b-a"; from 3 it stops at once. Without the set of visited ids the
// walk would not end.
TEST_F(StorageEditorTest, APathEndsWhereItWouldGoRound) {
  StoreSection(1, "position: 'a' parents { ids: '" + SectionId(2) + "' }");
  StoreSection(2, "position: 'b' parents { ids: '" + SectionId(1) + "' }");
  StoreSection(3, "position: 'c' parents { ids: '" + SectionId(3) + "' }");
  ASSERT_TRUE(Edit("sections { id: '" + SectionId(1) + "' modified: true } sections { id: '" +
                       SectionId(3) + "' modified: true }",
                   true));
  EXPECT_EQ(Path(1), "b-a");
  EXPECT_EQ(Path(3), "c");
}

TEST_F(StorageEditorTest, APersonalThreadRisesOnceADay) {
  constexpr int64_t kDay = int64_t{24} * 60 * 60 * 1000000;
  // Makes an edit and returns the thread's inbox position relative to the clock's start. The edit
  // has to change something, since a call with nothing to write returns before it looks at the
  // thread.
  const auto position = [&] {
    EXPECT_TRUE(Edit("sections { id: '" + SectionId(1) + "' modified: true }"));
    Thread thread;
    EXPECT_TRUE(store_.storage->Read(kThread, &thread, false));
    return thread.inbox_position() - 1500000000000000;
  };
  // Not personal, so the position stays at 1.
  Store(FromText<Thread>("id: '" + kThread + "' inbox_position: 1"));
  EXPECT_EQ(position(), 1 - 1500000000000000);
  Store(FromText<Thread>("id: '" + kThread + "' inbox_position: 1 personal: true"));
  EXPECT_EQ(position(), 0);
  // The position is now exactly a day old, which is not enough: it must be older than that. One
  // more microsecond lifts it, to kDay + 1.
  clock_.Advance(kDay);
  EXPECT_EQ(position(), 0);
  clock_.Advance(1);
  EXPECT_EQ(position(), kDay + 1);
  EXPECT_TRUE(store_.Get(DirtyKey(kThread)));
}

TEST_F(StorageEditorTest, AFailureLeavesTheDocumentAsItWas) {
  StoreSection(1, "position: 'a'");
  // The section and the cell's row share an id, so the edit reads both the object and the row's
  // chunk, and either can be made to fail below.
  const std::string edit = "sections { id: '" + SectionId(1) + "' position: 'b' }" +
                           "sections { id: 's:" + SectionId(1) + ";COLUMN' modified: true }";
  store_.db->fail_write = [](int) { return true; };
  EXPECT_FALSE(Edit(edit));
  EXPECT_TRUE(changes_.leveldb_write_error());
  store_.db->fail_write = nullptr;
  for (const std::string& unreadable : {ObjectKey(SectionId(1)), ChunkKey(kThread, SectionId(1))}) {
    // To take it for new would drop what it holds.
    store_.db->fail_read = [&](const std::string& key) { return key == unreadable; };
    EXPECT_FALSE(Edit(edit)) << unreadable;
    // The function refers to the loop variable, so it must be gone before the next round; the
    // check below also needs to read the section.
    store_.db->fail_read = nullptr;
    // Holds for the chunk too, although the section was already merged by then: everything is
    // written together at the end, after all the reads.
    EXPECT_EQ(Read(SectionId(1)).position(), "a");
  }
  EXPECT_TRUE(Edit(edit));
  EXPECT_EQ(Read(SectionId(1)).position(), "b");
}

}  // namespace
}  // namespace syncer::testing
