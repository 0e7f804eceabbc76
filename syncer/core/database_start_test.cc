/*
 * Runs the start of a database again and again and checks what it leaves behind: markers, marked
 * objects and lists. The usual pattern is to store objects, take away the marker of one step and
 * restart, so that this step alone has work to do. Other tests make writes fail halfway, plant
 * stale index entries, or compare lists kept up to date by writes with lists built anew.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api.pb.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "testing/from_text.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// The part_checksum that a forced resync leaves on an object. The tests store other values, or
// none, so that a mark stands out.
constexpr uint64_t kMarked = 666;

const std::string kUserRequest = TestId(proto::id::USER_REQUEST, 1);

class DatabaseStartTest : public ::testing::Test {
 protected:
  // Returns all preferences, not just markers. In a fresh database the two are the same, as
  // EveryUpgradeRunsOnce checks.
  std::map<std::string, std::string> Markers() {
    std::map<std::string, std::string> markers;
    database_->preferences()->GetAll(&markers);
    return markers;
  }

  // Deletes the record itself, so that the next start finds no marker and runs the step.
  void Forget(const std::string& marker) {
    ASSERT_TRUE(database_.db->Delete(leveldb::WriteOptions(), Preferences::Key(marker)).ok());
  }

  // Kind must be the message type that belongs to the id. An object that can't be loaded fails the
  // test here, beyond giving false.
  template <typename Kind>
  bool IsMarked(const std::string& id) {
    Kind object;
    EXPECT_TRUE(database_->LoadObject(id, &object, false));
    return object.part_checksum() == kMarked;
  }

  TestDatabase database_;
};

TEST_F(DatabaseStartTest, EveryUpgradeRunsOnce) {
  std::vector<std::string> names;
  const std::map<std::string, std::string> markers = Markers();
  for (const auto& [name, value] : markers) names.push_back(name);
  // THREAD_MEMBER has no index marker here: its version 2 runs only where version 1 is marked, and
  // a fresh database has no such marker.
  EXPECT_THAT(
      names,
      UnorderedElementsAre(
          "parcels_initialized", "perform_index_upgrade_THREAD_9", "perform_index_upgrade_FOLDER_8",
          "perform_index_upgrade_FOLDER_OBJECT_7", "perform_index_upgrade_CONTACT_6",
          "perform_index_upgrade_COMPANY_3", "perform_index_upgrade_WORKGROUP_7",
          "perform_index_upgrade_COMPANY_MEMBER_2", "perform_index_upgrade_WORKGROUP_MEMBER_8",
          "perform_index_upgrade_INVITED_COMPANY_MEMBER_2",
          "perform_index_upgrade_FOLDER_WORKGROUP_3", "upgrade_folders_resync",
          "upgrade_companies_intercept_public_sharing2", "user_requests", "resync_folder_members",
          "resync_wg_members", "resync_threads_2", "resync_thread_members3",
          "resync_robot_thread_members", "local_document_snapshots_prelaunch_purge",
          "resource_manifest_parcels"));
  // With the markers in place a second start must not write anything, not even the same values
  // again.
  const int writes = database_.db->writes();
  EXPECT_TRUE(database_.Start());
  EXPECT_EQ(database_.db->writes(), writes);
  EXPECT_EQ(Markers(), markers);
}

TEST_F(DatabaseStartTest, AFailingUpgradeStopsThereAndTheNextStartResumes) {
  database_.Store(FromText<UserRequest>("id: '" + kUserRequest + "' sequence: 1"));
  const std::map<std::string, std::string> first = Markers();
  // The marker for parcels stays, so it is among those counted after the failure.
  for (const auto& [marker, value] : first) {
    if (marker != "parcels_initialized") Forget(marker);
  }
  database_.Open();
  // The first write after the step before is the request's, which is to be sent again.
  const std::string before = Preferences::Key("upgrade_companies_intercept_public_sharing2");
  // Looks for a marker instead of counting writes, so the failure comes at the same step however
  // many writes the earlier ones take.
  database_.db->fail_write = [&](int) { return database_.Get(before).has_value(); };
  EXPECT_FALSE(database_.Start());
  const std::map<std::string, std::string> stopped = Markers();
  // One marker for parcels, ten for index upgrades and two for the resyncs ahead of user_requests
  // make 13.
  EXPECT_EQ(stopped.size(), 13u);
  EXPECT_EQ(stopped.count("user_requests"), 0u);
  EXPECT_FALSE(IsMarked<UserRequest>(kUserRequest));

  database_.Restart();
  EXPECT_TRUE(IsMarked<UserRequest>(kUserRequest));
  const std::map<std::string, std::string> done = Markers();
  EXPECT_EQ(done.size(), first.size());
  // A marker's value is the time of its step, so equal values show that the finished steps didn't
  // run again.
  for (const auto& [marker, time] : stopped) EXPECT_EQ(done.at(marker), time) << marker;
}

TEST_F(DatabaseStartTest, ThreadMembersAreSentAgain) {
  const std::string person = TestId(proto::id::THREAD_MEMBER, 1);
  const std::string robot = TestId(proto::id::THREAD_MEMBER, 2);
  // Storing both members again with checksum 1 wipes the marks of an earlier restart.
  const auto store = [&] {
    database_.Store(FromText<ThreadMember>("id: '" + person + "' sequence: 1 part_checksum: 1"));
    database_.Store(
        FromText<ThreadMember>("id: '" + robot + "' sequence: 1 part_checksum: 1 robot: true"));
  };
  store();
  // Without just this marker the filtered step runs, and the person must stay unmarked.
  Forget("resync_robot_thread_members");
  database_.Restart();
  EXPECT_FALSE(IsMarked<ThreadMember>(person));
  EXPECT_TRUE(IsMarked<ThreadMember>(robot));

  store();
  Forget("resync_robot_thread_members");
  // With both markers gone the step for all members runs first and sets the robots' marker as
  // well.
  Forget("resync_thread_members3");
  database_.Restart();
  EXPECT_TRUE(IsMarked<ThreadMember>(person));
  EXPECT_TRUE(IsMarked<ThreadMember>(robot));
  EXPECT_EQ(Markers().count("resync_robot_thread_members"), 1u);
}

TEST_F(DatabaseStartTest, OldEntriesGoAndTheRightOnesComeBack) {
  const std::string thread = TestId(proto::id::THREAD, 1);
  const std::string member = TestId(proto::id::THREAD_MEMBER, 1);
  database_.Store(FromText<Thread>("id: '" + thread + "' inbox_position: 5"));
  database_.Store(FromText<ThreadMember>("id: '" + member + "' thread_id: '" + thread + "'"));
  // Plants an entry that no stored object accounts for, which a rebuild has to drop.
  const auto put = [&](const std::string& list_id) {
    ASSERT_TRUE(
        database_.db->Put(leveldb::WriteOptions(), IndexKey(list_id, "", "stale"), "stale").ok());
  };
  put("Thread/all");
  // No thread belongs in this list, so nothing would overwrite the entry: it goes only because the
  // rebuild deletes everything under "Thread/".
  put("Thread/forgotten");
  put("ThreadMember/" + thread);
  Forget(Database::IndexUpgradeKey(proto::id::THREAD, 9));
  database_.Restart();
  EXPECT_THAT(database_.Ids("Thread/all"), ElementsAre(thread));
  EXPECT_THAT(database_.Ids("Thread/forgotten"), IsEmpty());
  // Only THREAD was rebuilt, and its prefix doesn't reach the members' lists, so the stale entry
  // is still there.
  EXPECT_THAT(database_.Ids("ThreadMember/" + thread), ElementsAre("stale", member));

  // These lists are upgraded only where they were once before.
  database_->preferences()->Set(Database::IndexUpgradeKey(proto::id::THREAD_MEMBER, 1), "1");
  // Version 1 now has a marker, which lets the upgrade to version 2 run and clear the stale entry.
  database_.Restart();
  EXPECT_THAT(database_.Ids("ThreadMember/" + thread), ElementsAre(member));
  EXPECT_EQ(Markers().count("perform_index_upgrade_THREAD_MEMBER_2"), 1u);
}

// Follows one membership from a temporary workgroup id to the service's id, then past other
// people's memberships and through both kinds of rebuild. At each point the joined list must hold
// just the user's one workgroup.
TEST_F(DatabaseStartTest, TheJoinedWorkgroupsAreTheUsersOwn) {
  // Made here, and uploaded.
  const std::string temp_id = "temp:Rworkgroup";
  const std::string id = TestId(proto::id::WORKGROUP, 1);
  const std::string other_id = TestId(proto::id::WORKGROUP, 2);
  const auto member = [&](int number, const std::string& user_id, const std::string& workgroup_id,
                          const std::string& more) {
    return FromText<WorkgroupMember>("id: '" + TestId(proto::id::WORKGROUP_MEMBER, number) +
                                     "' user_id: '" + user_id + "' workgroup_id: '" + workgroup_id +
                                     "' " + more);
  };
  database_.Store(FromText<Workgroup>("id: '" + temp_id + "' dirty: 7"));
  database_.Store(member(1, database_.user_id, temp_id, ""));
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre(temp_id));
  // The answer is applied together with the request it belongs to, so the dirty workgroup has to
  // be claimed into a request first.
  Changes changes(Source::SAVE_PAYLOADS);
  proto::api::SavePayloadsRequest request;
  ASSERT_TRUE(database_->FillSavePayloadsRequest(&request, &changes));
  proto::api::SyncerResponse response;
  *response.mutable_payloads()->add_workgroups() =
      FromText<Workgroup>("id: '" + id + "' temp_id: '" + temp_id + "' sequence: 1");
  ASSERT_TRUE(database_->ApplySavePayloadsResponse(request, response, &changes));
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre(id));

  const std::string colleague = TestId(proto::id::USER, 7);
  database_.Store(member(1, database_.user_id, id, "sequence: 1"));
  // A colleague who joins and leaves the same workgroup, or joins another, must not change the
  // user's own list.
  database_.Store(member(2, colleague, id, "sequence: 1"));
  database_.Store(member(2, colleague, id, "sequence: 2 level: REMOVED"));
  database_.Store(member(3, colleague, other_id, "sequence: 1"));
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre(id));

  // Rebuilding WORKGROUP deletes "Workgroup/joined" along with "Workgroup/all". The joined entry
  // comes back only because the member records are read too.
  Forget(Database::IndexUpgradeKey(proto::id::WORKGROUP, 7));
  database_.Restart();
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre(id));
  EXPECT_THAT(database_.Ids("Workgroup/all"), ElementsAre(id));
  ASSERT_TRUE(database_->RebuildIndexes(&changes));
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre(id));
}

// Several member records can tie the user to one workgroup. Each step is checked after the write
// and again after a full rebuild, since both ways of making the list must agree.
TEST_F(DatabaseStartTest, AWorkgroupIsJoinedWhileOneMembershipLasts) {
  const auto member = [&](int number, const std::string& more) {
    return FromText<WorkgroupMember>("id: '" + TestId(proto::id::WORKGROUP_MEMBER, number) +
                                     "' user_id: '" + database_.user_id + "' workgroup_id: 'W' " +
                                     more);
  };
  WorkgroupMember colleague = member(9, "");
  colleague.set_user_id(TestId(proto::id::USER, 7));
  // The steps build on each other. Removing member 2 leaves 1; a deleted member 3 counts for
  // nothing; then 2 returns in the same batch that disables 1; 1 comes back; and at last both go,
  // which empties the list although the colleague is still a member.
  const struct {
    std::vector<WorkgroupMember> written;  // in one batch
    size_t joined;
  } kSteps[] = {
      {{member(1, ""), member(2, ""), colleague}, 1},
      {{member(2, "level: REMOVED")}, 1},
      {{member(3, "deleted: true")}, 1},
      {{member(2, ""), member(1, "disabled: true")}, 1},
      {{member(1, "")}, 1},
      {{member(1, "level: REMOVED"), member(2, "level: REMOVED")}, 0},
  };
  for (const auto& step : kSteps) {
    SCOPED_TRACE(&step - kSteps);
    std::vector<const Object*> objects;
    // Takes the addresses of the table's own objects; a loop over copies would leave the pointers
    // dangling.
    for (const WorkgroupMember& object : step.written) objects.push_back(&object);
    Changes changes(Changes::kLocalStep);
    ASSERT_TRUE(database_->Write(objects, &changes));
    EXPECT_EQ(database_.Ids("Workgroup/joined").size(), step.joined);
    ASSERT_TRUE(database_->RebuildIndexes(&changes));
    EXPECT_EQ(database_.Ids("Workgroup/joined").size(), step.joined) << "rebuilt";
  }
}

TEST_F(DatabaseStartTest, ThumbnailsOfStoredDocumentsAreFetched) {
  // Without this the step would count as done and the document would not be asked for.
  Forget("parcels_initialized");
  database_.Open();
  const std::string document = TestId(proto::id::DOCUMENT, 1);
  database_.Store(FromText<Document>("id: '" + document + "' updated_usec: 1234"));
  proto::api::GetParcelsRequest request;
  // Storing the document before the start asks for no thumbnail, so the one found later comes from
  // the start itself.
  EXPECT_FALSE(database_->ReadParcelDownloads(&request));
  EXPECT_TRUE(database_.Start());
  EXPECT_TRUE(database_->ReadParcelDownloads(&request));
  ASSERT_EQ(request.parcels_size(), 1);
  EXPECT_EQ(request.parcels(0).key(), document);
  // The version asked for is the document's updated_usec written as text.
  EXPECT_EQ(request.parcels(0).version(), "1234");
}

}  // namespace
}  // namespace syncer::testing
