/*
 * Takes a person's offline work through a full upload: written under temporary ids, claimed, put
 * to the service and merged with its answer. The test then checks that the checksums hold, that
 * nothing is left to send, and that the thread can still be found. The fixture supplies the store,
 * the service and the objects, which refer to each other by the fixture's ids.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/changes.h"
#include "syncer/core/id.h"
#include "syncer/core/keys.h"
#include "testing/loopback_service.h"
#include "testing/test_store.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// A store with a service that takes its uploads.
class StorageMergeTest : public ::testing::Test {
 protected:
  // What a person makes offline: a document with a spreadsheet of one row, and a message.
  void CreateOffline() {
    Thread thread;
    thread.set_id(thread_id_);
    thread.set_root_id(thread_id_);
    thread.set_document_id(document_id_);
    thread.set_title("Plans");
    thread.set_inbox_position(1);
    // The marks name the fields with unsent edits by their numbers. Each object here carries one.
    thread.add_dirty(Thread::kTitleFieldNumber);
    Document document;
    document.set_id(document_id_);
    document.set_thread_id(thread_id_);
    document.set_root_id(thread_id_);
    document.add_dirty(Document::kThreadIdFieldNumber);
    Message message;
    message.set_id(message_id_);
    message.set_thread_id(thread_id_);
    message.set_root_id(thread_id_);
    message.set_created_usec(7);
    message.set_text("Hello");
    message.add_dirty(Message::kTextFieldNumber);
    // The size is fixed before the addresses are taken. Growing the vector later could move the
    // sections and leave the pointers in objects dangling.
    std::vector<Section> sections(3);
    const std::vector<const Object*> objects = {&thread,      &document,    &message,
                                                &sections[0], &sections[1], &sections[2]};
    for (int i = 0; i < 3; ++i) {
      sections[i].set_id(section_ids_[i]);
      sections[i].set_thread_id(thread_id_);
      sections[i].set_document_id(document_id_);
      sections[i].add_dirty(Section::kContentFieldNumber);
    }
    Changes changes(Source::PARTIAL);
    // All six objects go into one write, after the loop has filled the sections in.
    EXPECT_TRUE(store_.storage->Write(objects, &changes));
  }

  const std::string thread_id_ = ID::NewTempThreadId("xyz");
  const std::string document_id_ = ID::NewTempId(proto::id::DOCUMENT);
  const std::string message_id_ = ID::NewTempId(proto::id::MESSAGE);
  const std::vector<std::string> section_ids_ = {"temp:C:xyzsheet", "temp:C:xyzrow",
                                                 "temp:C:xyzcol"};
  syncer::testing::TestStore store_;
  syncer::testing::LoopbackService service_;
};

TEST_F(StorageMergeTest, RoundTrip) {
  CreateOffline();
  Changes changes(Source::SAVE_PAYLOADS);
  Payload sent;
  std::string client_id;
  int64_t sequence;
  // The rest makes no sense without a claim, so a failure here ends the test.
  ASSERT_TRUE(store_.storage->ClaimDirtyObjects(&sent, &client_id, &sequence, &changes));
  EXPECT_EQ(sent.threads_size(), 1);
  const Payload answer = service_.Put(sent).payloads();
  std::cerr << answer.DebugString();
  EXPECT_TRUE(store_.storage->UpdateFromSavePayloads(sent, answer, &changes));
  EXPECT_TRUE(store_.checksum->Verify(store_.storage.get(), nullptr, ""));
  Payload next;
  // A second claim must come back empty-handed, or the merge left something marked as unsent.
  EXPECT_FALSE(store_.storage->ClaimDirtyObjects(&next, &client_id, &sequence, &changes));
  Thread thread;
  // Asks by the temporary id on purpose: it must still lead to the thread after the merge.
  EXPECT_TRUE(store_.storage->Read(thread_id_, &thread, true));
  std::cerr << thread.DebugString();
  // Exactly one entry may be listed, under the id that the thread now carries. An old entry left
  // beside the new one would fail here.
  EXPECT_THAT(store_.Ids("Thread/all"), ElementsAre(thread.id()));
}

}  // namespace
}  // namespace syncer
