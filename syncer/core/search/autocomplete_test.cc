/*
 * Feeds records into an index through its public methods and checks what searches and look-ups
 * then give. The fixture owns one index for the signed-in user kSelf; its helpers build small
 * records, and its Search flattens the groups into one list of ids. Many cases feed a record,
 * change a field and feed it again, because an update has to undo what the earlier one filed. The
 * last test runs a writer beside the searches.
 */
#include "syncer/core/search/autocomplete.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include "autocomplete.pb.h"
#include "syncer.pb.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// WITH_TABLE would narrow a search by words to threads with live tables, so it is left out.
// INCLUDE_SELF stays in, so a test of that flag has to name its own mask.
constexpr uint32_t kAll = 0xFFFFFFFF & ~autocomplete::WITH_TABLE;
constexpr char kSelf[] = "self";

// googletest makes a new fixture for each test, so every test starts with an empty index.
class AutocompleteTest : public ::testing::Test {
 protected:
  // The ids of all groups in order; an exact hit ends in "!".
  std::vector<std::string> Search(const std::string& query, uint32_t mask = kAll) const {
    autocomplete::Results results;
    index_.Search(query, &results, mask);
    std::vector<std::string> ids;
    int last_type = 0;
    for (const auto& group : results.results()) {
      // Types must rise strictly, so a kind split into two groups fails here as well as a wrong
      // order.
      EXPECT_GT(group.type(), last_type);
      last_type = group.type();
      for (const auto& entry : group.entries())
        ids.push_back(entry.id() + (entry.exact() ? "!" : ""));
    }
    return ids;
  }

  void AddUser(const std::string& id, const std::string& name, double score = 0) {
    User user;
    user.set_id(id);
    user.set_name(name);
    index_.UpdateUser(user, score);
  }

  // No class is set: the default has to be one that UpdateFolder indexes.
  void AddFolder(const std::string& id, const std::string& title) {
    Folder folder;
    folder.set_id(id);
    folder.set_title(title);
    index_.UpdateFolder(folder);
  }

  // No level is set, so UpdateCompanyMember has to take the default as a live member.
  static CompanyMember Member(const std::string& id, const std::string& user_id,
                              const std::string& name, const std::string& email) {
    CompanyMember member;
    member.set_id(id);
    member.set_user_id(user_id);
    member.set_name(name);
    member.set_email_address(email);
    return member;
  }

  static Thread Chat(const std::string& id, const std::string& title) {
    Thread thread;
    thread.set_id(id);
    thread.set_thread_class(proto::threads::ThreadEnum::GROUP_CHAT);
    thread.mutable_inbox_record()->set_effective_title(title);
    return thread;
  }

  std::string MemberIdOf(const std::string& user_id) const {
    std::string id = "none";
    index_.GetCompanyMemberIdForUserId(user_id, &id);
    return id;
  }

  double Score(const std::string& id) const {
    double score = -1;
    index_.GetEntryScore(id, &score);
    return score;
  }

  Autocomplete index_{kSelf};
};

TEST_F(AutocompleteTest, EveryWordOfTheQueryBeginsAWord) {
  AddUser("anna", "Anna Smith");
  AddUser("dan", "Dan Anders");
  AddFolder("annual", "Annual reports/2015-2016, Crème Brûlée");
  // With equal scores anna comes before dan by text, and annual is last because folders are a
  // later kind. All words of "an ann anna" may begin the same word, while "nna" fails for standing
  // inside one. "(creme" finds Crème, so the bracket and the accent don't count, and "dan-anders"
  // is exact since the hyphen is normalized like a space. Blanks or dots alone find nothing,
  // unlike the empty query.
  const struct {
    const char* query;
    std::vector<std::string> expected;
  } cases[] = {
      {"an", {"anna", "dan", "annual"}},
      {"AN SM", {"anna"}},
      {"sm an", {"anna"}},
      {"an ann anna", {"anna"}},
      {"nna", {}},
      {"an x", {}},
      {"2016 rep", {"annual"}},
      {"brûlée", {"annual"}},
      {"(creme", {"annual"}},
      {"dan-anders", {"dan!"}},
      {"  ", {}},
      {"...", {}},
      {"\xFF", {}},
      {"", {"anna", "dan", "annual"}},
  };
  for (const auto& c : cases) EXPECT_EQ(Search(c.query), c.expected) << c.query;
  EXPECT_THAT(Search("an", autocomplete::USER), ElementsAre("anna", "dan"));
  EXPECT_THAT(Search("", autocomplete::FOLDER), ElementsAre("annual"));
}

TEST_F(AutocompleteTest, Ranking) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  AddUser("g", "A", nan);
  AddUser("f", "B", nan);
  AddUser("e", "adam", 1);
  AddUser("d", "Ada", 1);
  AddUser("c", "Ada", 1);
  AddUser("b", "A", -1);
  AddUser("a", "A", 2);
  AddUser(kSelf, "Zoe", -5);
  // The signed-in user leads in spite of -5. The three with score 1 go by text, where "Ada" stands
  // before "adam" because capitals have lower codes, and then by id, c before d. NaN comes after
  // all numbers, even -1, and there the text puts g before f.
  EXPECT_THAT(Search(""), ElementsAre(kSelf, "a", "c", "d", "e", "b", "g", "f"));
  AddUser("e", "adam", 3);  // only the score changed
  // AddEntry leaves the words alone here, yet e moves to the front with 3 against 2, since each
  // search sorts by the current scores.
  EXPECT_THAT(Search("a"), ElementsAre("e", "a!", "c", "d", "b!", "g!"));
}

// Many equal and unordered scores: std::sort goes out of bounds where the order isn't strict.
TEST_F(AutocompleteTest, RankingIsAnOrder) {
  std::vector<std::string> expected = {kSelf};
  AddUser(kSelf, "name");
  // Three digits each, so the ids sort as strings in the order of the numbers. Kind, score and
  // text don't tell these users apart, which leaves the id to decide.
  for (int i = 100; i < 600; ++i) {
    AddUser(std::to_string(i), "name", std::nan(""));
    expected.push_back(std::to_string(i));
  }
  EXPECT_EQ(Search("", autocomplete::USER), expected);
}

TEST_F(AutocompleteTest, SelfIsFoundByNameOnlyOnRequest) {
  AddUser(kSelf, "Ann");
  AddUser("other", "Ann", 1);
  EXPECT_THAT(Search("ann", autocomplete::USER), ElementsAre("other!"));
  EXPECT_THAT(Search("ann", autocomplete::USER | autocomplete::INCLUDE_SELF),
              ElementsAre("self!", "other!"));
  EXPECT_THAT(Search("", autocomplete::USER), ElementsAre(kSelf, "other"));
}

TEST_F(AutocompleteTest, AReplacedTemporaryIdIsGoneFromEverySearch) {
  AddFolder("temp:O1", "Plans");
  AddFolder("real", "Plans");
  index_.RemoveIds({"temp:O1", "never seen"});
  EXPECT_THAT(Search("plans"), ElementsAre("real!"));
  EXPECT_THAT(Search(""), ElementsAre("real"));
  // What comes back is found again.
  AddFolder("temp:O1", "Plans");
  // Text and kind are as before; only the removed flag makes AddEntry build the words again. Equal
  // texts and scores leave the ids to decide.
  EXPECT_THAT(Search("plans"), ElementsAre("real!", "temp:O1!"));
}

TEST_F(AutocompleteTest, Threads) {
  Thread thread = Chat("thread", "Standup");
  thread.set_inbox_position(1000000);
  thread.set_importance_multiplier(1.5);
  index_.UpdateThread(thread);
  EXPECT_THAT(Search("st", autocomplete::GROUP_CHAT), ElementsAre("thread"));
  EXPECT_EQ(Score("thread"), 1500000);

  // A new kind alone is a change too.
  thread.set_thread_class(proto::threads::ThreadEnum::CHANNEL);
  thread.mutable_notification_settings()->set_show_in_inbox(false);
  index_.UpdateThread(thread);
  EXPECT_THAT(Search("st", autocomplete::GROUP_CHAT), IsEmpty());
  EXPECT_THAT(Search("st", autocomplete::CHANNEL), ElementsAre("thread"));
  EXPECT_EQ(Score("thread"), 750000);
  thread.set_notification_level(proto::users::NotificationLevel::HIDDEN);
  index_.UpdateThread(thread);
  // Hidden and out of the inbox together still halve the score only once.
  EXPECT_EQ(Score("thread"), 750000);

  thread.mutable_inbox_record()->set_effective_title("Retro");
  index_.UpdateThread(thread);
  EXPECT_THAT(Search("st"), IsEmpty());
  EXPECT_THAT(Search("retro"), ElementsAre("thread!"));
  thread.set_deleted(true);
  index_.UpdateThread(thread);
  EXPECT_THAT(Search("retro"), IsEmpty());
  EXPECT_THAT(Search(""), IsEmpty());

  // A class without a kind: UpdateThread returns before it files the path.
  Thread upload = Chat("upload", "Retro");
  upload.set_thread_class(proto::threads::ThreadEnum::FILE_UPLOAD);
  upload.set_secret_path("upload path");
  index_.UpdateThread(upload);
  std::string id = "untouched";
  EXPECT_FALSE(index_.GetIdForSecretPath("upload path", &id));
  EXPECT_FALSE(index_.GetEntryDisplayText("upload", &id));
  EXPECT_EQ(id, "untouched");
}

TEST_F(AutocompleteTest, SecretPathsAndSlugs) {
  // Without a title the thread is in no search, but its paths and slug are filed.
  Thread thread = Chat("thread", "");
  thread.set_secret_path("own");
  thread.mutable_link_settings()->set_secret_path("link");
  thread.mutable_edit_link_settings()->set_secret_path("edit");
  thread.set_url_slug("slug");
  index_.UpdateThread(thread);
  std::string id;
  EXPECT_TRUE(index_.GetIdForSecretPath("own", &id));
  EXPECT_TRUE(index_.GetIdForSecretPath("edit", &id));
  // The thread's own path keeps the link's from being filed; once it is cleared, the next update
  // files the link's.
  EXPECT_FALSE(index_.GetIdForSecretPath("link", &id));
  thread.clear_secret_path();
  index_.UpdateThread(thread);
  EXPECT_TRUE(index_.GetIdForSecretPath("link", &id));
  EXPECT_TRUE(index_.GetIdForThreadUrlSlug("slug", &id));
  EXPECT_EQ(id, "thread");
  EXPECT_FALSE(index_.GetIdForFolderUrlSlug("slug", &id));
}

TEST_F(AutocompleteTest, Folders) {
  Folder folder;
  folder.set_id("temp:O1");
  // Filed under "root", the part before the comma, although the folder has no title to be found
  // by.
  folder.set_full_path("root,parent");
  folder.set_url_slug("slug");
  index_.UpdateFolder(folder);
  EXPECT_THAT(Search(""), IsEmpty());  // nothing to show
  folder.set_folder_class(proto::folders::FolderEnum::PERSONAL);
  folder.set_id("folder");
  // The real id takes the place of the temporary one, so "root" must list one folder, not two.
  folder.set_temp_id("temp:O1");
  index_.UpdateFolder(folder);
  EXPECT_THAT(Search("priv"), ElementsAre("folder"));

  std::vector<std::string> ids;
  EXPECT_TRUE(index_.GetFolderIdsForPathKey("root", &ids));
  EXPECT_THAT(ids, ElementsAre("folder"));
  EXPECT_FALSE(index_.GetFolderIdsForPathKey("parent", &ids));
  std::string id;
  EXPECT_TRUE(index_.GetIdForFolderUrlSlug("slug", &id));
  EXPECT_EQ(id, "folder");

  folder.set_inaccessible(true);
  index_.UpdateFolder(folder);
  EXPECT_THAT(Search("priv"), IsEmpty());
  ids.clear();
  // The key outlives its last folder, so the look-up succeeds with an empty list.
  EXPECT_TRUE(index_.GetFolderIdsForPathKey("root", &ids));
  EXPECT_THAT(ids, IsEmpty());

  folder.set_id("desktop");
  folder.set_inaccessible(false);
  folder.set_folder_class(proto::folders::FolderEnum::DESKTOP);
  index_.UpdateFolder(folder);
  EXPECT_THAT(Search(""), IsEmpty());
}

TEST_F(AutocompleteTest, ContactsRankTheirUsers) {
  Contact contact;
  contact.set_id("contact");
  contact.set_user_id("user");
  contact.set_thread_id("thread");
  contact.set_affinity(7);
  index_.UpdateContact(contact);
  // The contact leaves an entry without a text, which holds the score 7 until the user's record
  // comes.
  EXPECT_THAT(Search(""), IsEmpty());

  User user;
  user.set_id("user");
  user.set_name("Ann Lee");
  user.set_first_name("Annie");
  index_.UpdateUser(user);
  EXPECT_THAT(Search("lee"), ElementsAre("user"));
  EXPECT_THAT(Search("annie"), IsEmpty());
  EXPECT_EQ(Score("user"), 7);
  std::string text;
  EXPECT_TRUE(index_.GetEntryDisplayText("user", &text));
  EXPECT_EQ(text, "Annie");

  contact.set_affinity(8);
  index_.UpdateContact(contact);
  EXPECT_THAT(Search("lee"), ElementsAre("user"));
  EXPECT_EQ(Score("user"), 8);

  user.set_id("robot");
  user.set_robot(true);
  contact.set_user_id("robot");
  contact.set_thread_id("robot thread");
  // The robot gets no entry, but its contact is filed. The first user's list is untouched, so
  // "thread" still leads to the contact.
  index_.UpdateUserContact(user, contact);
  EXPECT_THAT(Search("lee"), ElementsAre("user"));
  std::string id;
  EXPECT_TRUE(index_.GetContactIdForUserId("robot", &id));
  EXPECT_TRUE(index_.GetContactIdForThreadId("thread", &id));
  EXPECT_EQ(id, "contact");
}

TEST_F(AutocompleteTest, AMemberBecomesAUser) {
  index_.UpdateCompanyMember(Member("m1", "user", "Ann Lee", "lee.ann@example.com"));
  index_.UpdateCompanyMember(Member("m2", "user", "", "boss@example.org"));
  EXPECT_THAT(Search("lee"), ElementsAre("m1"));
  EXPECT_THAT(Search("boss"), ElementsAre("m2"));
  // No word begins so: the address isn't split at its dot.
  EXPECT_THAT(Search("ann@"), IsEmpty());

  // The user keeps what led to the members, and is found once.
  AddUser("user", "Anna");
  // "lee" begins no word of "Anna"; the user has it from the members, whose own entries are
  // emptied.
  EXPECT_THAT(Search("lee"), ElementsAre("user"));
  EXPECT_THAT(Search("boss@example"), ElementsAre("user"));
  EXPECT_THAT(Search("anna"), ElementsAre("user!"));
  EXPECT_THAT(Search(""), ElementsAre("user"));

  // The other way round, only the address is taken over.
  AddUser("other", "Bob");
  index_.UpdateCompanyMember(Member("m3", "other", "Robert", "rob@example.com"));
  // "rob" begins the address; the name Robert is not passed on to the user.
  EXPECT_THAT(Search("rob"), ElementsAre("other"));
  EXPECT_THAT(Search("robert"), IsEmpty());
}

TEST_F(AutocompleteTest, AUserKeepsTheOtherMemberships) {
  CompanyMember temporary = Member("temp:d1", "user", "", "a@example.com");
  CompanyMember low = Member("m1", "user", "", "b@example.com");
  CompanyMember high = Member("m2", "user", "", "c@example.com");
  index_.UpdateCompanyMember(high);
  index_.UpdateCompanyMember(low);
  EXPECT_EQ(MemberIdOf("user"), "m2");
  // This level is below MEMBER, so the membership ends without the deleted flag.
  high.set_level(proto::teams::CompanyMemberEnum::REMOVED);
  index_.UpdateCompanyMember(high);
  EXPECT_EQ(MemberIdOf("user"), "m1");
  EXPECT_THAT(Search("c@"), IsEmpty());

  index_.UpdateCompanyMember(temporary);
  // "temp:d1" sorts after "m1"; the next record names it as its temp_id and so takes it out.
  EXPECT_EQ(MemberIdOf("user"), "temp:d1");
  low.set_temp_id("temp:d1");
  index_.UpdateCompanyMember(low);
  EXPECT_EQ(MemberIdOf("user"), "m1");
  low.set_deleted(true);
  index_.UpdateCompanyMember(low);
  EXPECT_EQ(MemberIdOf("user"), "none");
}

TEST_F(AutocompleteTest, ThreadsWithTables) {
  for (const char* id : {"live", "dead", "unknown"}) {
    Thread thread = Chat(id, "Sheet");
    thread.set_thread_class(proto::threads::ThreadEnum::DOCUMENT);
    index_.UpdateThread(thread);
  }
  Document document;
  document.set_thread_id("live");
  // One table deleted and one live: the live one is enough.
  document.mutable_table_metadatas()->add_metadatas()->set_deleted(true);
  document.mutable_table_metadatas()->add_metadatas();
  index_.UpdateDocuments(document);
  document.set_thread_id("dead");
  index_.UpdateDocuments(document);
  // Leaves only the deleted table, so "dead" must lose the mark it just got.
  document.mutable_table_metadatas()->mutable_metadatas()->RemoveLast();
  index_.UpdateDocuments(document);

  EXPECT_THAT(Search("sheet", autocomplete::DOCUMENT | autocomplete::WITH_TABLE),
              ElementsAre("live!"));
  EXPECT_EQ(Search("sheet", autocomplete::DOCUMENT).size(), 3);
  std::vector<std::string> ids;
  EXPECT_TRUE(index_.FilterIdsWithLiveTables({"unknown", "live", "dead", "live"}, &ids));
  EXPECT_THAT(ids, ElementsAre("live", "live"));
}

TEST_F(AutocompleteTest, OtherKinds) {
  Workgroup workgroup;
  workgroup.set_id("workgroup");
  workgroup.set_name("Same");
  ElementConfig config;
  config.set_id("config");
  config.set_name("Same");
  proto::users::AddressBookContact contact;
  contact.set_id("contact");
  contact.set_name("Same");
  index_.UpdateElementConfig(config);
  index_.UpdateWorkgroup(workgroup);
  index_.UpdateNumberedItem(-12, "Same");
  index_.UpdateAddressBookContact(contact);
  // Fed in another order, the four come out by the number of their kind.
  EXPECT_THAT(Search("same"), ElementsAre("contact!", "-12!", "workgroup!", "config!"));
  workgroup.set_disabled(true);
  config.set_disabled(true);
  index_.UpdateWorkgroup(workgroup);
  index_.UpdateElementConfig(config);
  EXPECT_THAT(Search(""), ElementsAre("contact", "-12"));
}

// A search never sees half of an update: the thread always has one of its two names.
TEST_F(AutocompleteTest, ThreadsSearchBesideAWriter) {
  index_.UpdateThread(Chat("thread", "first name"));
  std::thread writer([this] {
    for (int i = 0; i < 2000; ++i) {
      // Each update drops the word "name" and adds it again, so a search let in between would miss
      // the thread.
      index_.UpdateThread(Chat("thread", i % 2 ? "first name" : "second name"));
      // Makes entries_ grow and words_ change between the searches; "other" doesn't match their
      // query.
      index_.UpdateThread(Chat("temp:" + std::to_string(i), "other"));
      index_.RemoveIds({"temp:" + std::to_string(i)});
    }
  });
  for (int i = 0; i < 2000; ++i) ASSERT_THAT(Search("name"), ElementsAre("thread"));
  // The writer uses index_ and so has to end before the fixture goes.
  writer.join();
}

}  // namespace
}  // namespace syncer
