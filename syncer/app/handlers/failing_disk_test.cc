// Whichever access to the disk fails, a call either fails or does all that it would have done.

#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/base/random.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"

namespace syncer::testing {
namespace {

// Has made a folder, and in it a starred document with a list. All are uploaded, but the names
// still stand for the temporary ids, as in a window that hasn't heard of it yet.
struct BusyUser : SignedInUser {
  BusyUser() {
    engine.database->preferences()->SetRolloutState(
        FromText<proto::rollouts::RolloutState>("syncer_position_path_update: true"), &changes);
    ids["folder"] = Call<calls::CreateChildFolder>("parent_id: $personal").value().folder_id();
    ids["new"] = Call<calls::CreateDocument>("folder_id: $folder").value().thread_id();
    ids["new_document"] = Stored<Thread>("new").document_id();
    ids["list"] = "temp:C:list0000";
    ids["item"] = "temp:C:item0000";
    CHECK(
        Call<calls::UpdateFromEditor>(R"(thread_id: $new document_id: $new_document document_data {
        sections { id: $list type: LIST_TYPE position: "b" }
        sections { id: $item position: "a" parents { ids: $list container_id: $list } } })"));
    CHECK(Call<calls::Pin>("object_id: $new starred: true"));
    Upload();
  }

  // The objects and the lists on the disk.
  std::map<std::string, std::string> Replica() const {
    std::map<std::string, std::string> entries;
    for (const std::string prefix : {kObjectPrefix, kIndexPrefix}) {
      const auto add = [&](const leveldb::Slice& key, const leveldb::Slice& value) {
        entries[prefix + key.ToString()] = value.ToString();
        return true;
      };
      CHECK(ScanPrefix(engine.database.db, prefix, add).ok());
    }
    return entries;
  }
};

// Fails each read, each step of a scan and each write of the call in turn.
template <typename Messages>
void ExpectFailureOrAll(const std::string& request) {
  SCOPED_TRACE(Messages::descriptor()->name() + " " + request);
  const SettableClock clock;
  std::string whole_response;
  std::map<std::string, std::string> whole_replica;
  for (int failing = -1, accesses = 0; failing < accesses; ++failing) {
    RandomEngine().seed(1);  // the same ids each time
    BusyUser user;
    int count = 0;
    std::string failed;
    const auto fails = [&](const std::string& key) {
      if (count++ != failing) return false;
      failed = key;
      return true;
    };
    FaultyDb* const disk = user.engine.database.db;
    disk->fail_read = disk->fail_scan = fails;
    disk->fail_write = [&](int) { return fails("a write"); };
    const auto response = user.Call<Messages>(request);
    disk->fail_read = disk->fail_scan = nullptr;
    disk->fail_write = nullptr;

    if (failing < 0) {
      ASSERT_TRUE(response);
      accesses = count;
      whole_response = response->DebugString();
      whole_replica = user.Replica();
    } else if (response) {
      EXPECT_EQ(response->DebugString(), whole_response) << "failed: " << failed;
      EXPECT_TRUE(user.Replica() == whole_replica) << "failed: " << failed;
    }
  }
}

TEST(FailingDiskTest, InDocuments) {
  ExpectFailureOrAll<calls::CreateDocument>("folder_id: $folder");
  ExpectFailureOrAll<calls::UpdateFromEditor>(R"(thread_id: $new document_id: $new_document
      document_data { sections { id: $list sequence: 1 position: "c" } })");
  ExpectFailureOrAll<calls::DeleteDocument>("document_id: $new_document");
}

TEST(FailingDiskTest, InChats) {
  ExpectFailureOrAll<calls::SendMessage>("message { thread_id: $new text: 'Hi' }");
  ExpectFailureOrAll<calls::ThreadMarkAsRead>("thread_id: $chat");
  ExpectFailureOrAll<calls::GetMessagingPresence>("thread_id: $chat is_messaging: true");
  ExpectFailureOrAll<calls::UpdateThreadMembers>("thread_id: $new remove_folder_ids: $folder");
  ExpectFailureOrAll<calls::DeleteThread>("thread_id: $new");
}

TEST(FailingDiskTest, InFolders) {
  ExpectFailureOrAll<calls::MoveFolderObject>("folder_object_id: $entry new_folder_id: $folder");
  ExpectFailureOrAll<calls::Pin>("object_id: $new starred: true shortcut: true");
  ExpectFailureOrAll<calls::DeleteFolder>("folder_id: $folder");
  ExpectFailureOrAll<calls::FolderContainedThreadCount>("folder_id: $personal");
}

}  // namespace
}  // namespace syncer::testing
