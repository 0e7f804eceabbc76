/*
 * Writes objects through Storage on a TestStore and checks each effect of a write: the record, the
 * marker for unsent edits, the checksums, the lists, the reported changes and the scheduled
 * upload. The store's delegate records upload delays and metrics, and its database can be told to
 * fail. Most tests call Write, which takes the lock and commits by itself. The one for the move to
 * a real id calls the two inner steps directly, so it has to lock, keep their order and commit on
 * its own.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The number is also the part checksum, so section 1 alone gives its root a checksum of 1. The
// root is the thread, the same one that the other user's session is in below.
Section MakeSection(int number, const std::vector<int>& dirty) {
  Section section;
  section.set_id(TestId(proto::id::SECTION, number));
  section.set_thread_id(TestId(proto::id::THREAD, 1));
  section.set_document_id(TestId(proto::id::DOCUMENT, 1));
  section.set_root_id(section.thread_id());
  section.set_sequence(1);
  section.set_part_checksum(number);
  section.mutable_dirty()->Assign(dirty.begin(), dirty.end());
  return section;
}

TEST(StorageWriteTest, UnsentEditsAreMarkedAndKeepOutOfTheChecksums) {
  TestStore store;
  Section section = MakeSection(1, {Section::kPositionFieldNumber});
  Changes changes(Changes::kServiceAnswer);
  ASSERT_TRUE(store.storage->Write(section, &changes));
  EXPECT_EQ(store.Get(DirtyKey(section.id())), "");
  EXPECT_EQ(store.checksum->GetRootChecksum(section.thread_id()), 0u);
  // A position isn't among the fields that typing changes, so the upload is due at once.
  EXPECT_THAT(store.delegate.save_delays, ElementsAre(0));
  EXPECT_THAT(store.Ids("Section/" + section.document_id()), ElementsAre(section.id()));
  EXPECT_THAT(changes.ids(), ElementsAre(section.id()));

  // On its way: still marked, but nothing new to send.
  section.clear_dirty();
  // WriteObject marks pending fields like dirty ones, but WriteObjects schedules an upload for
  // dirty ones only.
  section.add_pending(Section::kPositionFieldNumber);
  ASSERT_TRUE(store.storage->Write(section, &changes));
  EXPECT_EQ(store.Get(DirtyKey(section.id())), "");
  EXPECT_EQ(store.checksum->GetRootChecksum(section.thread_id()), 0u);

  section.clear_pending();
  ASSERT_TRUE(store.storage->Write(section, &changes));
  EXPECT_EQ(store.Get(DirtyKey(section.id())), std::nullopt);
  // Without dirty or pending fields the section counts as confirmed: its marker goes and its
  // checksum of 1 enters the root's.
  EXPECT_EQ(store.checksum->GetRootChecksum(section.thread_id()), 1u);
  // Still the one delay of the first write: the two later ones had nothing to send.
  EXPECT_THAT(store.delegate.save_delays, ElementsAre(0));
  EXPECT_THAT(store.Ids("Section/" + section.document_id()), ElementsAre(section.id()));
}

TEST(StorageWriteTest, TypingWaitsForTheNextUpload) {
  constexpr int kContent = Section::kContentFieldNumber;
  constexpr int kPosition = Section::kPositionFieldNumber;
  struct Case {
    double seconds_since_response;
    std::vector<int> dirty;
    bool others_active;
    double delay;
  };
  // The delay is 10 seconds, or 3 with others active, less the time since the response, and at
  // least 0. So 4 seconds give 10 - 4 = 6 alone, but 3 - 4 = -1 and thus 0 with others. One field
  // besides typing, as the position, makes it 0 at once.
  const Case cases[] = {
      {4, {kContent}, false, 6},
      {4, {kContent}, true, 0},
      {1, {kContent}, true, 2},
      {12, {kContent}, false, 0},
      {4, {kPosition}, false, 0},
      {4, {kContent, kPosition}, false, 0},
      {0, {kContent}, false, 10},
      // The clock went back: no longer than after a response that came just now.
      {-3600, {kContent}, false, 10},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(::testing::Message() << c.seconds_since_response << " " << c.delay);
    // The store has had no response yet, which counts as one at the time 0.
    const int64_t now = static_cast<int64_t>(c.seconds_since_response * 1000000);
    const SettableClock clock(now);
    // New for each case, so that the delegate has recorded one delay at most.
    TestStore store;
    Changes changes(Changes::kServiceAnswer);
    if (c.others_active) {
      Payload payload;
      Session* const session = payload.add_sessions();
      session->set_user_id(TestId(proto::id::USER, 9));
      session->set_session_id("window");
      session->set_thread_id(TestId(proto::id::THREAD, 1));
      session->set_active(true);
      // The clock counts in microseconds, and the session gets a thousandth of that.
      session->set_now(now / 1000);
      store.presence->ApplyPayload(payload.sessions(), payload.presence_updates(), &changes);
    }
    ASSERT_TRUE(store.storage->Write(MakeSection(1, c.dirty), &changes));
    // Compared exactly, which works as all these delays are whole seconds.
    EXPECT_THAT(store.delegate.save_delays, ElementsAre(c.delay));
  }
}

TEST(StorageWriteTest, AnObjectThatDoesNotFitItsIdFailsTheWholeWrite) {
  TestStore store;
  const auto good = FromText<Thread>("id: '" + TestId(proto::id::THREAD, 1) + "' personal: true");
  Changes changes(Changes::kServiceAnswer);
  // An id of another type, one of no type, one of a cell and an empty one. The cell's id is let
  // through for a Section only, and this is a Thread.
  for (const std::string& id : {TestId(proto::id::USER, 2), std::string("no such kind of id"),
                                std::string("s:ROW;COL"), std::string()}) {
    const auto misfit = FromText<Thread>("id: '" + id + "'");
    // The good object comes first: if each were checked just before its own write, it would
    // already have left traces in memory.
    EXPECT_FALSE(store.storage->Write({&good, &misfit}, &changes)) << id;
  }
  EXPECT_EQ(store.Get(ObjectKey(good.id())), std::nullopt);
  EXPECT_FALSE(store.local_indexes->IsPersonalThread(good.id()));
  EXPECT_TRUE(changes.empty(false));

  const auto cell = FromText<Section>("id: 's:ROW;COL'");
  // A cell's section is skipped with a warning and doesn't fail the write, so the thread beside it
  // is stored.
  EXPECT_TRUE(store.storage->Write({&cell, &good}, &changes));
  std::vector<std::string> stored;
  store.storage->ReadAllObjects([&](const Type&, const leveldb::Slice& id,
                                    const Object&) { stored.push_back(id.ToString()); },
                                "");
  EXPECT_THAT(stored, ElementsAre(good.id()));
}

TEST(StorageWriteTest, OfOneIdTheLastCopyCounts) {
  TestStore store;
  const std::string id = TestId(proto::id::MESSAGE, 1);
  const std::string temp_id = ID::NewTempId(proto::id::MESSAGE);
  // Put by hand, so that in the second round the temporary id resolves to the same object as the
  // real one.
  ASSERT_TRUE(store.db->Put({}, TempIdKey(temp_id), id).ok());
  // Counts on through both rounds: the copies have 1 and 2, then 3 and 4, and 2 and then 4 must be
  // stored.
  int64_t usec = 0;
  for (const std::string& last_id : {id, temp_id}) {
    auto first = FromText<Message>("id: '" + id + "' thread_id: 'T'");
    // Needed in the second round, where only dirty fields are carried over to the stored object.
    first.add_dirty(Message::kCreatedUsecFieldNumber);
    first.set_created_usec(++usec);
    Message last = first;
    last.set_id(last_id);
    last.set_created_usec(++usec);
    Changes changes(Changes::kServiceAnswer);
    ASSERT_TRUE(store.storage->Write({&first, &last}, &changes));
    EXPECT_THAT(store.Ids("Message/T"), ElementsAre(id));
    Message stored;
    ASSERT_TRUE(store.storage->Read(id, &stored, false));
    EXPECT_EQ(stored.created_usec(), usec);
  }
}

TEST(StorageWriteTest, AFailedWriteIsReportedAndChangesNothing) {
  TestStore store;
  store.db->fail_write = [](int) { return true; };
  const Section section = MakeSection(1, {Section::kPositionFieldNumber});
  Changes changes(Changes::kServiceAnswer);
  EXPECT_FALSE(store.storage->Write(section, &changes));
  EXPECT_TRUE(changes.leveldb_write_error());
  // WriteObjects returns at the failed commit, before it would schedule an upload.
  EXPECT_THAT(store.delegate.save_delays, IsEmpty());
  ASSERT_EQ(store.delegate.metrics.size(), 1u);
  EXPECT_EQ(store.delegate.metrics[0].first, "leveldb_write_error");

  store.db->fail_write = nullptr;
  Section stored;
  EXPECT_FALSE(store.storage->Read(section.id(), &stored, true));
  // The list entry was in the same batch as the record, so neither was stored.
  EXPECT_THAT(store.Ids("Section/" + section.document_id()), IsEmpty());
}

TEST(StorageWriteTest, AnObjectMovesToItsRealId) {
  TestStore store;
  Thread local;
  local.set_id(ID::NewTempId(proto::id::THREAD));
  local.set_inbox_position(5);
  // Gives the temporary id a marker of its own, which must go with the move.
  local.add_dirty(Thread::kInboxPositionFieldNumber);
  Changes changes(Source::SAVE_PAYLOADS);
  ASSERT_TRUE(store.storage->Write(local, &changes));

  Thread real;
  real.set_id(TestId(proto::id::THREAD, 1));
  real.set_temp_id(local.id());
  real.set_inbox_position(7);
  const std::unique_ptr<Type> type = Type::Get(real);
  leveldb::WriteBatch batch;
  {
    const Lock lock(store.storage->mutex());
    // The old entries are taken back before the new ones are put: within a batch, the later
    // operation on a key wins.
    store.storage->OverwriteExisting(*type, real, local.id(), local, &batch, &changes);
    store.storage->WriteObject(*type, real, &batch, &changes);
  }
  ASSERT_TRUE(store.db->Write(leveldb::WriteOptions(), &batch).ok());

  Thread read;
  EXPECT_FALSE(store.storage->Read(local.id(), &read, false));
  // With true, Read follows the entry that OverwriteExisting left under the temporary id. With
  // false it looks for just the id given.
  ASSERT_TRUE(store.storage->Read(local.id(), &read, true));
  EXPECT_EQ(read.id(), real.id());
  EXPECT_EQ(store.Get(DirtyKey(local.id())), std::nullopt);
  EXPECT_THAT(store.Ids("Thread/all"), ElementsAre(real.id()));
}

// Its author read the object under its temporary id, then the service's answer came.
TEST(StorageWriteTest, AnEditFollowsItsObjectToItsRealId) {
  TestStore store;
  const std::string id = TestId(proto::id::MESSAGE, 1);
  const std::string temp_id = ID::NewTempId(proto::id::MESSAGE);
  const std::string answer = "id: '" + id + "' temp_id: '" + temp_id + "' sequence: 1 ";
  Changes changes(Changes::kServiceAnswer);
  ASSERT_TRUE(store.storage->Write(
      FromText<Message>(answer + "text: 'Hello' title: 'new' pending: 15"), &changes));
  // The message was written under its real id from the start, so no write has recorded what its
  // temporary id stands for.
  ASSERT_TRUE(store.db->Put({}, TempIdKey(temp_id), id).ok());

  ASSERT_TRUE(store.storage->Write(
      FromText<Message>("id: '" + temp_id + "' text: 'Hi' title: 'old' dirty: 1 dirty: 13"),
      &changes));
  Message stored;
  EXPECT_FALSE(store.storage->Read(temp_id, &stored, false));
  ASSERT_TRUE(store.storage->Read(id, &stored, false));
  EXPECT_EQ(stored.text(), "Hi");
  // The edit's title isn't among its dirty fields, so its older value must not replace the stored
  // one.
  EXPECT_EQ(stored.title(), "new");
  // 1 and 13 come from the edit. 15 was pending in the stored message and became dirty again, so
  // that it is sent once more.
  EXPECT_THAT(stored.dirty(), ElementsAre(1, 13, 15));
  EXPECT_THAT(changes.ids(), ElementsAre(id));
}

TEST(StorageWriteTest, OneScopeAtATime) {
  TestStore store;
  // WriteObjects, TombstoneObjects and ForceResync each hold such a scope, so none of them may run
  // inside another on the same storage.
  const Storage::WriteState state(store.storage.get());
  // The second scope is made in a child process, so its failed check leaves this one intact.
  EXPECT_DEATH(Storage::WriteState(store.storage.get()),
               "CHECK failed: storage_->write_state_ == NULL");
}

}  // namespace
}  // namespace syncer::testing
