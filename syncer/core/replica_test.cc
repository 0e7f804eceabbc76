// The whole replica against a small service, through days of mixed use.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "api.pb.h"
#include "autocomplete.pb.h"
#include "rollouts.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/random.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/sample_account.h"
#include "testing/service/loopback_service.h"
#include "testing/settable_clock.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using Description = std::map<std::string, std::string>;

constexpr char kCompany[] = "COMAc000001";

// A database and the service it talks to, with one random engine that decides all that happens.
// Step changes one side or both, Upload brings unsent edits across, and Describe writes down the
// derived state so that two moments can be compared.
class Replica {
 public:
  explicit Replica(unsigned seed) : random_(seed) {
    // Seeds the shared engine as well as the replica's own, so that what draws from either repeats
    // with the seed.
    RandomEngine().seed(seed);
    Push(FromText<Payload>("users { id: '" + database_.user_id + "' name: 'Self' company_id: '" +
                           kCompany + "' company_data { id: '" + kCompany +
                           "' } } companies { id: '" + kCompany + "' domain: 'acme.test' }"));
    // Persons 1 to 5 are known as users from the start, so the contacts and members that
    // ReceivePeople makes point at somebody. Person 0 is the user.
    for (int i = 1; i < 6; ++i) {
      Push(FromText<Payload>("users { id: '" + Person(i) + "' name: '" + NameOf(i) + "' }"));
    }
  }

  // One thing that happens in a user's day.
  void Step() {
    // One millisecond, so no two steps happen at the same time.
    clock_.Advance(1000);
    // Editing a document and receiving people have two numbers each, so they come twice as often
    // as the others.
    switch (Draw(13)) {
      case 0:
        return AddThread();
      case 1:
        return AddMessage();
      case 2:
        return EditThread();
      case 3:
      case 4:
        return EditDocument();
      case 5:
        return AddFolder();
      case 6:
      case 7:
        return ReceivePeople();
      case 8:
        return ReceiveSignal();
      case 9:
        return ReceiveChange();
      case 10:
        Upload();
        return;
      case 11:
        return LoseAnAnswer();
      case 12:
        return LoseARoot();
    }
  }

  // False when nothing was unsent.
  bool Upload() {
    // The same request goes to the service and then back to the database beside the answer, so
    // that the answer can be matched with what was sent.
    proto::api::SavePayloadsRequest request;
    Changes changes(Source::SAVE_PAYLOADS);
    if (!database_->FillSavePayloadsRequest(&request, &changes)) return false;
    EXPECT_TRUE(
        database_->ApplySavePayloadsResponse(request, service_.Put(request.payloads()), &changes));
    return true;
  }

  // All that is derived from the stored objects.
  Description Describe() {
    // Everything becomes text under a telling key, so that a mismatch can be printed as it is.
    Description all;
    ScanPrefix(database_.db, kIndexPrefix, [&](const leveldb::Slice& key, const leveldb::Slice&) {
      // The key alone is noted. An entry that is missing or left over shows as a key on one side
      // only.
      all["entry " + key.ToString()] = "";
      return true;
    });
    // Keeps the order of the ids, so a list with the right members in the wrong order is a
    // difference too.
    const auto join = [](std::vector<std::string> ids) {
      std::string text;
      for (const std::string& id : ids) text += id + " ";
      return text;
    };
    for (const char* const list :
         {"Signal/unread", "Contact/recent", "Contact/siteInvite", "Contact/site",
          "Contact/sharing", "AddressBookContact/affinity", "AddressBookContact/site"}) {
      all[list] = join(database_.Ids(list));
    }
    LocalIndexes* const indexes = database_->local_indexes();
    all["unseen"] = std::to_string(indexes->SignalsNumUnseen());
    all["unread chats"] = std::to_string(indexes->NumUnreadChats());
    // Includes person 0, the user. The plus sign adds whether the person is a company member to
    // the workgroup member's id.
    for (int i = 0; i < 6; ++i) {
      std::string id;
      indexes->GetWorkgroupMemberIdForUser(Person(i), &id);
      all["member " + Person(i)] = id + (indexes->IsCompanyMember(Person(i), kCompany) ? "+" : "");
    }
    Payload documents;
    database_->storage()->LoadType(proto::id::DOCUMENT, &documents);
    for (const Document& document : documents.documents()) {
      // The key is made before the call, so a document without an answer is still in the
      // description.
      indexes->GetThreadIdForDocument(document.id(), &all["thread of " + document.id()]);
    }
    // Beginnings of the titles and names that the steps use, such as "per" for the persons and "z"
    // for Zebra, and the empty query.
    for (const char* const query : {"", "a", "p", "per", "plan", "team", "z"}) {
      autocomplete::Results results;
      indexes->autocomplete()->Search(query, &results, ~uint32_t{autocomplete::WITH_TABLE});
      std::vector<std::string> ids;
      for (const auto& group : results.results()) {
        for (const auto& entry : group.entries()) {
          // The group's type stands before the id, so an entry that lands in the wrong group is
          // noticed.
          ids.push_back(std::to_string(group.type()) + ":" + entry.id());
        }
      }
      all["search " + std::string(query)] = join(ids);
    }
    return all;
  }

  // An empty payload adds nothing to the service; only the checksum in its answer is wanted.
  uint64_t ServiceChecksum() { return service_.Put(Payload()).compound_recipe3_checksum(); }

  TestDatabase& database() { return database_; }

 private:
  // The count must be above 0, as a remainder by 0 is undefined. Callers that draw from a list
  // check first that it isn't empty.
  int Draw(int count) { return static_cast<int>(random_() % count); }
  // Begins at 1001 and keeps four digits in a run of 400 steps that use at most four numbers each.
  // As the width is the same, positions made from it sort as text in the order they were given.
  std::string Number() { return std::to_string(1000 + ++count_); }
  // Only four titles, so many objects share one, and sorting by title often has ties to settle.
  std::string Title() { return std::vector{"Plan", "Team plan", "Zebra", "Apples"}[Draw(4)]; }
  std::string Person(int i) {
    return i == 0 ? database_.user_id : TestId(proto::id::USER, i, "PPP");
  }
  static std::string NameOf(int i) {
    return "Person " + std::string(1, static_cast<char>('a' + i));
  }

  // Gives a random stored object, or false, leaving the object as it was, when there is none of
  // the type. The type and Kind must belong together, because the cast isn't checked. Candidates
  // are copied, since the references are only handed to the visitor.
  template <typename Kind>
  bool Pick(proto::id::Type type, Kind* object) {
    std::vector<Kind> objects;
    database_->storage()->ReadType(type, [&](const leveldb::Slice&, const Object& stored) {
      objects.push_back(static_cast<const Kind&>(stored));
    });
    if (objects.empty()) return false;
    *object = objects[Draw(static_cast<int>(objects.size()))];
    return true;
  }

  // Stores objects on this side only. The service hears of them when a later Upload sends them.
  void Write(std::vector<Object*> objects) {
    for (Object* const object : objects) MarkAllFields(object);
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(database_->Write({objects.begin(), objects.end()}, &changes));
  }

  // The service takes the payload first and its answer is then applied here, so both sides end up
  // with it, as with news from elsewhere.
  void Push(const Payload& payload) { Apply(service_.Put(payload)); }
  void Apply(const proto::api::SyncerResponse& push) {
    Changes changes(Source::LISTEN);
    EXPECT_TRUE(database_->ApplySyncerResponse(push, &changes, Source::LISTEN));
  }

  void AddThread() {
    // The three characters that the ids of the thread's sections must begin with too; EditDocument
    // cuts them out of the thread's id again.
    const std::string root = ID::FifteenBitsToString(++count_);
    Thread thread;
    thread.set_id("temp:A:" + root + Number());
    thread.set_thread_class(static_cast<proto::threads::ThreadEnum::Class>(Draw(4)));
    thread.set_author_id(database_.user_id);
    thread.set_inbox_position(Draw(1000));
    thread.set_unread_count(Draw(2));
    thread.mutable_inbox_record()->set_effective_title(Title());
    thread.mutable_inbox_record()->set_sidebar_read_state(Thread::UNREAD);
    Document document;
    document.set_id("temp:B" + Number());
    document.set_thread_id(thread.id());
    document.set_root_id(thread.id());
    // Thread and document name each other, so both ids must be set by now, and the two are written
    // together: neither is ever stored with a link to nothing.
    thread.set_document_id(document.id());
    Write({&thread, &document});
  }

  void AddMessage() {
    Thread thread;
    if (!Pick(proto::id::THREAD, &thread)) return;
    syncer::Message message;
    message.set_id("temp:D" + Number());
    message.set_thread_id(thread.id());
    message.set_root_id(thread.id());
    // One of a thousand times, so messages come in any order, and some at the same moment.
    message.set_created_usec(Draw(1000));
    Write({&message});
  }

  void EditThread() {
    Thread thread;
    if (!Pick(proto::id::THREAD, &thread)) return;
    thread.mutable_inbox_record()->set_effective_title(Title());
    thread.set_inbox_position(Draw(1000));
    thread.set_unread_count(Draw(2));
    // One edit in eight deletes the thread, which must then leave the lists and the search as
    // well.
    if (Draw(8) == 0) thread.set_deleted(true);
    Write({&thread});
  }

  // Types into an old section, or adds a table row with a cell.
  void EditDocument() {
    Document document;
    Thread thread;
    if (!Pick(proto::id::DOCUMENT, &document)) return;
    ASSERT_TRUE(database_->LoadObject(document.thread_id(), &thread, true));
    // Skips the seven characters of "temp:A:" while the thread has a temporary id. Once the
    // service has given it one, the root is at the very start.
    const std::string root = thread.id().substr(ID::IsTempId(thread.id()) ? 7 : 0, 3);
    const std::string list_id = "Section/" + document.id();
    const std::vector<std::string> section_ids = database_.Ids(list_id);
    DocumentData edit;
    // A document without sections gets a row at once; otherwise it is even whether old text is
    // changed or a row is added.
    if (!section_ids.empty() && Draw(2) == 0) {
      Section* const section = edit.add_sections();
      section->set_id(section_ids[Draw(static_cast<int>(section_ids.size()))]);
      section->mutable_content()->mutable_text()->set_text(Title());
      // A third of the edits also move the section, and a sixth delete it, on top of the new text.
      if (Draw(3) == 0) section->set_position(Number());
      if (Draw(6) == 0) section->set_deleted(true);
    } else {
      Section* const row = edit.add_sections();
      row->set_id("temp:C:" + root + Number());
      row->set_type(proto::section::Section::TABLE_ROW_TYPE);
      row->set_position(Number());
      Section* const column = edit.add_sections();
      column->set_id("temp:C:" + root + Number());
      column->set_position(Number());
      Section* const cell = edit.add_sections();
      // A cell's id is made of its row's and its column's, in this order, so both must be in the
      // edit before it. The parents are added in the same order.
      cell->set_id("temp:s:" + edit.sections(0).id() + ";" + edit.sections(1).id());
      cell->mutable_parents()->add_ids(edit.sections(0).id());
      cell->mutable_parents()->add_ids(edit.sections(1).id());
      cell->mutable_content()->mutable_text()->set_text(Title());
    }
    proto::rollouts::RolloutState rollouts;
    rollouts.set_syncer_position_path_update(true);
    Changes changes(Changes::kServiceAnswer);
    // The section ids are those read before the edit, so a new row isn't among them.
    EXPECT_TRUE(database_->storage()->UpdateFromEditor(document.thread_id(), document.id(), edit,
                                                       &changes, section_ids, rollouts));
  }

  void AddFolder() {
    Folder folder;
    folder.set_id("temp:O" + Number());
    folder.set_title(Title());
    folder.set_affinity(Draw(10));
    FolderObject entry;
    Thread thread;
    // The result isn't looked at: before the first thread exists the entry simply has an empty
    // object id.
    Pick(proto::id::THREAD, &thread);
    entry.set_id("temp:Q" + Number());
    entry.set_folder_id(folder.id());
    entry.set_root_id(folder.id());
    entry.set_object_id(thread.id());
    // A title as position gives many entries the same place.
    entry.set_position(Title());
    Write({&folder, &entry});
  }

  // Sends news of one of the other five persons. The ids come from small ranges, so later news
  // often replaces what an earlier step brought, and one in four records is deleted.
  void ReceivePeople() {
    const int i = 1 + Draw(5);
    const std::string person =
        "id: '%' user_id: '" + Person(i) + "' deleted: " + (Draw(4) == 0 ? "true " : "false ");
    const auto with_id = [&](proto::id::Type type, int number) {
      // Works on a copy, so the text can be filled in with a different id for each type. The id
      // comes first in it, so the first percent sign is the right one.
      return std::string(person).replace(person.find('%'), 1, TestId(type, number, "QQQ"));
    };
    const std::string affinity = "affinity: " + std::to_string(Draw(3)) + " ";
    const std::string workgroup = TestId(proto::id::WORKGROUP, Draw(2), "WWW");
    switch (Draw(4)) {
      case 0:
        return Push(FromText<Payload>("contacts { " + with_id(proto::id::CONTACT, i) + affinity +
                                      "last_direct_message_usec: 1500000000000000 }"));
      case 1:
        return Push(FromText<Payload>(
            "company_members { " + with_id(proto::id::COMPANY_MEMBER, i + 10 * Draw(2)) +
            "company_id: '" + kCompany + "' name: '" + NameOf(i) + "' }"));
      case 2:
        return Push(FromText<Payload>("workgroups { id: '" + workgroup + "' name: 'Team' " +
                                      affinity + "} workgroup_members { " +
                                      with_id(proto::id::WORKGROUP_MEMBER, i + 10 * Draw(2)) +
                                      "workgroup_id: '" + workgroup + "' }"));
      case 3:
        return Push(FromText<Payload>("service_imports { id: '" +
                                      TestId(proto::id::SERVICE_IMPORT, Draw(2), "III") +
                                      "' contacts { name: 'Pat' emails: 'pat" +
                                      std::to_string(Draw(3)) + "@acme.test' " + affinity + "} }"));
    }
  }

  void ReceiveSignal() {
    const std::string usec = std::to_string(Draw(1000));
    // One time in four the user's own marks move instead. They only go forward, by less than 100
    // at a time, past signals whose times are between 0 and 999.
    if (Draw(4) == 0) {
      User self;
      // Starts from the stored user, so the push changes the two marks and keeps the other fields.
      ASSERT_TRUE(database_->LoadObject(database_.user_id, &self, false));
      self.set_seen_signals_usec(self.seen_signals_usec() + Draw(100));
      self.set_read_signals_usec(self.read_signals_usec() + Draw(100));
      Payload payload;
      *payload.add_users() = self;
      return Push(payload);
    }
    // Only twenty ids, so a signal often comes again with other times, or as deleted and later
    // not.
    Push(FromText<Payload>("signals { id: '" + TestId(proto::id::SIGNAL, Draw(20), "SSS") +
                           "' unseen_usec: " + usec + " unread_usec: " + usec + " display_usec: " +
                           usec + " deleted: " + (Draw(4) == 0 ? "true" : "false") + " }"));
  }

  // Somebody else edits what the service has.
  void ReceiveChange() {
    // Chosen from what the service has, not from this side, which may hold unsent edits of the
    // same object. That brings about conflicts between the two.
    const Payload contents = service_.Contents();
    Payload changed;
    if (contents.threads_size() > 0) {
      Thread* const thread = changed.add_threads();
      *thread = contents.threads(Draw(contents.threads_size()));
      thread->mutable_inbox_record()->set_effective_title(Title());
      thread->set_inbox_position(Draw(1000));
    }
    if (contents.sections_size() > 0) {
      Section* const section = changed.add_sections();
      *section = contents.sections(Draw(contents.sections_size()));
      section->mutable_content()->mutable_text()->set_text(Title());
    }
    Push(changed);
  }

  // The service has it, but the answer never came: by an error, or by the end of the process.
  void LoseAnAnswer() {
    proto::api::SavePayloadsRequest request;
    Changes changes(Source::SAVE_PAYLOADS);
    if (!database_->FillSavePayloadsRequest(&request, &changes)) return;
    // From here the service has the objects while the database still takes them for sent and
    // unanswered.
    const proto::api::SyncerResponse lost = service_.Put(request.payloads());
    if (Draw(2) == 0) {
      // Either the pending objects are put back within the running database, or it is opened anew
      // and must find them itself.
      EXPECT_TRUE(database_->RestorePendingObjects());
    } else {
      database_.Restart();
    }
    // Others' clients hear of it, and so does this one.
    if (Draw(2) == 0) Apply(lost);
  }

  // Something goes with all that belongs to it, as when the user loses access. People stay.
  void LoseARoot() {
    // Sends edits first, so that something made here can be picked too, and not just what the
    // service had before.
    Upload();
    std::vector<std::string> root_ids;
    ForEachObject(service_.Contents(),
                  [&](const std::string& id, const Type& type, const Object& object) {
                    // A root is an object that is its own root id. Users are one as well, but are
                    // left out because people stay.
                    if (type.root_id(object) == id && type.type() != proto::id::USER) {
                      root_ids.push_back(id);
                    }
                    return true;
                  });
    if (root_ids.empty()) return;
    Apply(service_.Remove(root_ids[Draw(static_cast<int>(root_ids.size()))]));
  }

  std::mt19937 random_;
  // Shared by ids, roots and positions and never set back, so no two objects made here get the
  // same number.
  int count_ = 0;
  SettableClock clock_;
  LoopbackService service_;
  TestDatabase database_;
};

// Empty when the two are equal. The first pass finds keys missing from the rebuilt side and values
// that differ; the second only needs keys that the live side lacks, or differences would be told
// twice.
std::string Difference(const Description& live, const Description& rebuilt) {
  std::string text;
  for (const auto& [key, value] : live) {
    const auto found = rebuilt.find(key);
    if (found == rebuilt.end()) {
      text += "only live: " + key + " " + value + "\n";
    } else if (found->second != value) {
      text += key + "\n  live:    " + value + "\n  rebuilt: " + found->second + "\n";
    }
  }
  for (const auto& [key, value] : rebuilt) {
    if (live.count(key) == 0) text += "only rebuilt: " + key + " " + value + "\n";
  }
  return text;
}

// The parameter is the seed, so a failure can be run again by its number.
class ReplicaTest : public ::testing::TestWithParam<int> {};

// After every 50 steps the state kept up to date along the way must equal one built afresh, and
// the service must agree. With 400 steps that makes eight checks for a seed. The loop ends at the
// first failure, as later steps would only build on it.
TEST_P(ReplicaTest, LiveEqualsRebuiltAndTheService) {
  Replica replica(GetParam());
  for (int step = 1; step <= 400 && !HasFailure(); ++step) {
    replica.Step();
    if (step % 50 != 0) continue;
    // Taken before anything is uploaded, so the comparisons cover unsent objects with temporary
    // ids too.
    const Description live = replica.Describe();
    // Closes and opens the database, so what was held in memory has to come from the disk again.
    replica.database().Restart();
    ASSERT_EQ(Difference(live, replica.Describe()), "") << "after a restart, step " << step;
    Changes changes(Changes::kLocalStep);
    // Goes further than the restart, which still reads the stored entries: here these are made
    // again from the objects. Both are compared with the same live description, so neither may
    // change it.
    ASSERT_TRUE(replica.database()->RebuildIndexes(&changes));
    ASSERT_EQ(Difference(live, replica.Describe()), "") << "of the stored lists, step " << step;

    while (replica.Upload()) continue;
    // The loop above has sent all there is, as Upload gave false. Only now can the checksums be
    // compared, since unsent edits are unknown to the service.
    EXPECT_FALSE(replica.database()->IsDirty());
    EXPECT_TRUE(replica.database()->VerifyChecksums(nullptr, ""));
    EXPECT_EQ(replica.database()->CombinedRootChecksum(), replica.ServiceChecksum());
  }
}

// The end isn't included, so the seeds are 1 to 299.
INSTANTIATE_TEST_SUITE_P(Seeds, ReplicaTest, ::testing::Range(1, 300));

}  // namespace
}  // namespace syncer::testing
