/*
 * Runs the service in this process and checks its answers, both to the client's API class over
 * HTTP and to payloads handed to it directly. New objects carry a temporary id and the mark 1;
 * later steps use the permanent ids from the answer, or the temporary ones again to act as a
 * repeated upload. Answers are read by index, so the tests also rest on the order in which the
 * service lists objects.
 */
#include "testing/service/loopback_service.h"

#include <gtest/gtest.h>

#include "desktop/win/application/windows_api.h"
#include "syncer/core/base/id.h"
#include "testing/from_text.h"

namespace syncer::testing {
namespace {

// The permanent ids of the thread and of the message in it are both expected to begin with the XYZ
// of this one.
const std::string kThread = "temp:A:XYZ0123456789abcdef0123456789abcdef";
const std::string kMessage = "temp:D123456789abcdef0123456789abcdef0";
const std::string kRow = "temp:C:row";

class LoopbackServiceTest : public ::testing::Test {
 protected:
  // A thread made offline, with a message and a spreadsheet's cell.
  static proto::api::SavePayloadsRequest NewThread() {
    proto::api::SavePayloadsRequest request;
    Payload* const payload = request.mutable_payloads();
    Thread* const thread = payload->add_threads();
    thread->set_id(kThread);
    thread->add_dirty(1);
    Message* const message = payload->add_messages();
    message->set_id(kMessage);
    message->set_thread_id(kThread);
    message->add_dirty(1);
    Section* const row = payload->add_sections();
    row->set_id(kRow);
    row->set_thread_id(kThread);
    auto* const group = payload->add_document_cell_sections();
    group->set_thread_id(kThread);
    Section* const cell = group->add_cell_sections();
    // Holds the ids of its row and its thread, so giving the thread a permanent id has to change
    // this one too.
    cell->set_id("temp:s:" + kRow + ";" + kThread);
    cell->mutable_parents()->add_ids(kRow);
    cell->add_pending(12);
    return request;
  }

  // Goes past HTTP, but marks and temporary ids in the text are handled as in an upload. The
  // result also holds objects that the rules changed, such as a message's thread.
  Payload Put(const std::string& text) { return service_.Put(FromText<Payload>(text)).payloads(); }

  LoopbackService service_;
  // Declared after the service, as it takes its URLs from it and members are initialized in order.
  WindowsAPI api_{nullptr, service_.api_base_url(), "TOKEN", service_.cdn_base_url(), "agent"};
};

TEST_F(LoopbackServiceTest, GivesPermanentIds) {
  proto::api::SyncerResponse response;
  ASSERT_TRUE(api_.SavePayloads(NewThread(), &response, nullptr));
  const Payload& saved = response.payloads();

  const Thread& thread = saved.threads(0);
  EXPECT_EQ(ID::Type(thread.id()), proto::id::THREAD);
  EXPECT_EQ(thread.id().substr(0, 3), "XYZ");
  EXPECT_EQ(thread.temp_id(), kThread);
  EXPECT_EQ(thread.sequence(), 1);
  EXPECT_EQ(thread.dirty_size(), 0);
  EXPECT_EQ(saved.messages(0).id().substr(0, 3), "XYZ");
  EXPECT_EQ(saved.messages(0).thread_id(), thread.id());
  EXPECT_EQ(saved.messages(0).root_id(), thread.id());
  EXPECT_EQ(saved.sections(0).id(), kRow);
  EXPECT_FALSE(saved.sections(0).has_temp_id());
  EXPECT_EQ(saved.document_cell_sections(0).thread_id(), thread.id());
  const Section& cell = saved.document_cell_sections(0).cell_sections(0);
  // The prefix goes and the thread's part becomes permanent, while the row's part stays.
  EXPECT_EQ(cell.id(), "s:" + kRow + ";" + thread.id());
  EXPECT_EQ(cell.temp_id(), "temp:s:" + kRow + ";" + kThread);
  EXPECT_EQ(cell.pending_size(), 0);

  // The answer got lost: the same upload must not make the objects again.
  proto::api::SyncerResponse again;
  ASSERT_TRUE(api_.SavePayloads(NewThread(), &again, nullptr));
  EXPECT_EQ(again.payloads().threads(0).id(), thread.id());
  // The thread is saved over the first one: its version goes from 1 to 2, and the account still
  // has one thread.
  EXPECT_EQ(again.payloads().threads(0).sequence(), 2);
  EXPECT_EQ(service_.Contents().threads_size(), 1);
}

TEST_F(LoopbackServiceTest, TakesOnlyChangedFields) {
  Payload payload;
  Thread* const thread = payload.add_threads();
  thread->set_id("aaaAAAaaaaa");
  thread->set_secret_path("path");
  thread->set_document_id("old");
  service_.Put(payload);

  proto::api::SavePayloadsRequest request;
  Thread* const edited = request.mutable_payloads()->add_threads();
  edited->set_id("aaaAAAaaaaa");
  // Differs from the stored value but has no mark, so it must not get through.
  edited->set_secret_path("stale");
  edited->set_document_id("new");
  edited->add_dirty(Thread::kDocumentIdFieldNumber);
  proto::api::SyncerResponse response;
  ASSERT_TRUE(api_.SavePayloads(request, &response, nullptr));
  EXPECT_EQ(response.payloads().threads(0).secret_path(), "path");
  EXPECT_EQ(response.payloads().threads(0).document_id(), "new");
  EXPECT_EQ(response.payloads().threads(0).sequence(), 2);
}

TEST_F(LoopbackServiceTest, NumbersSentMessagesOnce) {
  // The 7 sets the thread's count, so the next two messages get 8 and 9.
  Put("threads { id: 'aaaAAAaaaaa' inbox_position: 1 }"
      "messages { id: 'aaaADAaaaaa' thread_id: 'aaaAAAaaaaa' sent_sequence: 7 }");
  const auto send = [](const std::string& id, const std::string& rest) {
    return "messages { id: '" + id + "' thread_id: 'aaaAAAaaaaa' dirty: 1 " + rest + " }";
  };
  const Payload first =
      Put(send("temp:Da", "created_usec: 9") + send("temp:Db", "created_usec: 8"));
  // Listed second but with the earlier time, 8 against 9, temp:Db is expected first and gets the
  // lower number.
  EXPECT_EQ(first.messages(0).temp_id(), "temp:Db");
  EXPECT_EQ(first.messages(0).sent_sequence(), 8);
  EXPECT_EQ(first.messages(1).sent_sequence(), 9);
  EXPECT_LT(first.messages(0).created_usec(), first.messages(1).created_usec());
  EXPECT_EQ(first.threads(0).inbox_position(), first.messages(1).created_usec());
  // Both messages touch the thread, but changed ids are gathered in a set, so it goes up by one
  // version only.
  EXPECT_EQ(first.threads(0).sequence(), 2);

  // Has no time of its own and must get back the one from the first upload, even though its text
  // is taken anew.
  const Payload again = Put(send("temp:Db", "text: 'again'"));
  EXPECT_EQ(again.messages(0).text(), "again");
  EXPECT_EQ(again.messages(0).sent_sequence(), 8);
  EXPECT_EQ(again.messages(0).created_usec(), first.messages(0).created_usec());
  EXPECT_EQ(Put("messages { id: 'aaaADAaaaaa' text: 'edited' dirty: 48 }").messages(0).text(),
            "edited");
}

TEST_F(LoopbackServiceTest, KeepsPositionsPathsAndStars) {
  // The user names the star folder; no folder object is needed for it. The entry at x gives the
  // new one something to come after.
  Put("users { id: 'uuuAEAaaaaa' starred_folder_id: 'sssAOAaaaaa' } threads { id: 'aaaAAAaaaaa' }"
      "folder_objects { id: 'sssAQAaaaaa' folder_id: 'sssAOAaaaaa' position: 'x' }");
  const Payload starred =
      Put("folder_objects { id: 'temp:Qa' folder_id: 'sssAOAaaaaa' object_id: 'aaaAAAaaaaa' dirty: "
          "1 }");
  EXPECT_GT(starred.folder_objects(0).position(), "x");
  EXPECT_TRUE(starred.threads(0).starred());
  EXPECT_FALSE(
      Put("folder_objects { id: '" + starred.folder_objects(0).id() + "' deleted: true dirty: 3 }")
          .threads(0)
          .starred());

  // The child is listed before its parent, which must be stored by the time the child's path is
  // worked out.
  const Payload made =
      Put("folders { id: 'temp:Ob' parent_id: 'temp:Oa' dirty: 1 }"
          "folders { id: 'temp:Oa' parent_id: 'sssAOAaaaaa' dirty: 1 }");
  const std::string below = made.folders(1).id() + "," + made.folders(0).id();
  EXPECT_EQ(made.folders(0).full_path(), "sssAOAaaaaa," + below);
  // The mark 10 with no parent in the message takes the parent away. The folder's path shrinks to
  // its own id, and the child's must follow, losing its first part.
  EXPECT_EQ(Put("folders { id: '" + made.folders(1).id() + "' dirty: 10 }").folders(1).full_path(),
            below);
}

TEST_F(LoopbackServiceTest, SendsPartialsInChunks) {
  Payload payload;
  for (const char* id : {"aaaAAAaaaaa", "bbbAAAaaaaa", "cccAAAaaaaa"}) {
    payload.add_threads()->set_id(id);
  }
  service_.Put(payload);
  service_.set_chunk_size(2);

  proto::api::PartialRequest request;
  proto::api::SyncerResponse response;
  ASSERT_TRUE(api_.ZeroPartial(request, &response));
  EXPECT_EQ(response.payloads().threads_size(), 3);  // nothing to continue by
  EXPECT_FALSE(response.more_data());

  request.set_user_action_id("action");
  ASSERT_TRUE(api_.ZeroPartial(request, &response));
  EXPECT_EQ(response.payloads().threads_size(), 2);
  EXPECT_TRUE(response.more_data());
  // A time here would let the client skip the third thread, so it comes only with the last part.
  EXPECT_FALSE(response.payloads().has_min_updated_usec());
  request.set_user_action_sequence(1);
  ASSERT_TRUE(api_.ZeroPartial(request, &response));
  EXPECT_EQ(response.payloads().threads(0).id(), "cccAAAaaaaa");
  EXPECT_FALSE(response.more_data());

  proto::api::PartialRequest next;
  next.set_min_updated_usec(response.payloads().min_updated_usec());
  ASSERT_TRUE(api_.Partial(next, &response));
  EXPECT_EQ(response.payloads().threads_size(), 0);
}

TEST_F(LoopbackServiceTest, ComparesChecksums) {
  Payload payload;
  payload.add_threads()->set_id("aaaAAAaaaaa");
  payload.add_threads()->set_id("bbbAAAaaaaa");
  Message* const message = payload.add_messages();
  message->set_id("aaaADAaaaaa");
  message->set_thread_id("aaaAAAaaaaa");
  const Payload stored = service_.Put(payload).payloads();
  // A root's checksum is the XOR of the parts of all that it holds, here the thread and its
  // message.
  const uint64_t first = stored.threads(0).part_checksum() ^ stored.messages(0).part_checksum();

  proto::api::ChecksumRequest request;
  auto* root = request.add_root_data();
  root->set_root_id("aaaAAAaaaaa");
  root->set_checksum(first);
  root = request.add_root_data();
  root->set_root_id("bbbAAAaaaaa");
  root->set_checksum(1);
  proto::api::SyncerResponse response;
  ASSERT_TRUE(api_.ChecksumFilter(request, &response));
  ASSERT_EQ(response.root_ids_to_sync_size(), 1);
  EXPECT_EQ(response.root_ids_to_sync(0), "bbbAAAaaaaa");
  // Made from what the service has, so the wrong 1 sent for the second root doesn't count.
  EXPECT_EQ(response.compound_recipe3_checksum(), first ^ stored.threads(1).part_checksum());

  // From then on only what changed needs to be sent.
  proto::api::ChecksumRequest next;
  // Stands for the roots compared before, so the first one can be left out and still isn't asked
  // for.
  next.set_filter_base_checksum(response.next_filter_base_checksum());
  root = next.add_root_data();
  root->set_root_id("bbbAAAaaaaa");
  root->set_checksum(stored.threads(1).part_checksum());
  ASSERT_TRUE(api_.ChecksumFilter(next, &response));
  EXPECT_TRUE(response.filter_base_checksum_found());
  EXPECT_EQ(response.root_ids_to_sync_size(), 0);

  proto::api::ChecksumRequest sync;
  sync.add_root_data()->set_root_id("aaaAAAaaaaa");
  ASSERT_TRUE(api_.Checksum(sync, &response));
  EXPECT_EQ(response.payloads().threads_size(), 1);
  EXPECT_EQ(response.payloads().messages_size(), 1);
}

TEST_F(LoopbackServiceTest, LoadsObjectsAndParcels) {
  Payload payload;
  Thread* const thread = payload.add_threads();
  thread->set_id("aaaAAAaaaaa");
  thread->set_secret_path("path");
  Document* const document = payload.add_documents();
  document->set_id("aaaABAaaaaa");
  document->set_thread_id("aaaAAAaaaaa");
  Parcel* const parcel = payload.add_parcels();
  parcel->set_type(Parcel::THUMBNAIL);
  parcel->set_key("aaaABAaaaaa");
  parcel->set_data("image");
  service_.Put(payload);

  proto::api::ObjectRequest request;
  // Asks for the document, and its thread must come along as the root it lies in.
  request.set_id("aaaABAaaaaa");
  proto::api::ObjectResponse response;
  ASSERT_TRUE(api_.LoadObject(request, &response));
  EXPECT_EQ(response.id(), "aaaABAaaaaa");
  EXPECT_EQ(response.syncer_response().payloads().threads_size(), 1);
  request.clear_id();
  request.set_secret_path("path");
  ASSERT_TRUE(api_.GetObject(request, &response));
  EXPECT_EQ(response.id(), "aaaAAAaaaaa");
  // The call itself succeeds; that nothing has this path shows only in the answer's error.
  request.set_secret_path("no path");
  ASSERT_TRUE(api_.GetObject(request, &response));
  EXPECT_TRUE(response.has_error());

  proto::api::GetParcelsRequest parcels;
  parcels.add_parcels()->set_key("aaaABAaaaaa");
  // A key that nothing is stored under still gets its entry, without data, so answers pair up with
  // requests by place.
  parcels.add_parcels()->set_key("unknown");
  proto::api::SyncerResponse answer;
  ASSERT_TRUE(api_.GetParcels(parcels, &answer));
  ASSERT_EQ(answer.payloads().parcels_size(), 2);
  EXPECT_EQ(answer.payloads().parcels(0).data(), "image");
  EXPECT_FALSE(answer.payloads().parcels(1).has_data());
}

}  // namespace
}  // namespace syncer::testing
