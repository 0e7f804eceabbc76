/*
 * Checks the in-memory indexes at two levels. Some cases feed a bare LocalIndexes by hand and read
 * the result back; the others write objects to a TestStore and expect its indexes to follow. The
 * steps within a case build on each other, so their order matters. The contact cases share a
 * fixture that turns short texts into objects and reads lists and search results back as plain
 * ids.
 */
#include "syncer/core/lists/local_indexes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "autocomplete.pb.h"
#include "syncer/core/store/changes.h"
#include "testing/from_text.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Each call gets a change set of its own, so the result tells whether that one call reported
// anything.
TEST(LocalIndexesTest, AListIsReportedWhenItChanges) {
  LocalIndexes indexes("self");
  const auto set = [&](std::vector<std::string> ids) {
    Changes changes(Changes::kLocalStep);
    indexes.SetIndex("Contact/site", &changes,
                     std::make_shared<std::vector<std::string>>(std::move(ids)));
    return !changes.empty(false);
  };
  // Starts with a value in it, to show that a missing list leaves the output as it was.
  std::vector<std::string> ids = {"untouched"};
  EXPECT_FALSE(indexes.GetIndex("Contact/site", &ids));
  EXPECT_THAT(ids, ElementsAre("untouched"));
  // An empty list is still a change where none was held before.
  EXPECT_TRUE(set({}));
  EXPECT_TRUE(set({"a", "b"}));
  EXPECT_FALSE(set({"a", "b"}));
  // The same ids in another order count as a change.
  EXPECT_TRUE(set({"b", "a"}));
  EXPECT_TRUE(indexes.GetIndex("Contact/site", &ids));
  EXPECT_THAT(ids, ElementsAre("b", "a"));
}

// Follows four signals through the seen mark, the badge time and a deletion. A mark of -1 leaves
// the earlier one in force.
TEST(LocalIndexesTest, SignalsCountUntilSeenOrBadged) {
  LocalIndexes indexes("self");
  const auto update = [&](const std::string& signals, int64_t seen_usec) {
    indexes.UpdateSignals(FromText<Payload>(signals), seen_usec);
    return indexes.SignalsNumUnseen();
  };
  EXPECT_EQ(update("", 10), 0u);
  // With the mark at 10, a is seen already. The other three are held, but the badge of c isn't
  // later than the mark, so it doesn't count: 3 - 1 = 2. The badge of d, at 11, is later, so d
  // counts.
  EXPECT_EQ(update("signals { id: 'a' unseen_usec: 10 } signals { id: 'b' unseen_usec: 11 }"
                   "signals { id: 'c' unseen_usec: 12 badge_usec: 10 }"
                   "signals { id: 'd' unseen_usec: 12 badge_usec: 11 }",
                   -1),
            2u);
  // Leaves b and c, of which c is badged: 2 - 1 = 1.
  EXPECT_EQ(update("signals { id: 'd' unseen_usec: 12 deleted: true }", -1), 1u);
  // Moving the mark to 11 drops b. Only c at 12 is still held, and as it is badged the count is 1
  // - 1 = 0.
  EXPECT_EQ(update("", 11), 0u);
  // The highest time outlasts the marks and the deletion of d.
  EXPECT_EQ(indexes.max_unseen_usec(), 12);
}

// User objects of other people pass through the store as well, and their marks must not touch the
// signed-in user's signals.
TEST(LocalIndexesTest, OnlyTheUsersOwnMarksClearSignals) {
  TestStore store;
  Changes changes(Changes::kServiceAnswer);
  const auto mark = [&](const std::string& user_id) {
    // Both marks, at 9, lie after the signal's times of 5, so they would clear it if they were
    // applied.
    EXPECT_TRUE(store.storage->Write(
        FromText<User>("id: '" + user_id + "' seen_signals_usec: 9 read_signals_usec: 9"),
        &changes));
    std::vector<std::string> unread;
    EXPECT_TRUE(store.local_indexes->GetIndex("Signal/unread", &unread));
    // The unseen count and the unread list are kept separately; here both have to give the same
    // answer.
    EXPECT_EQ(store.local_indexes->SignalsNumUnseen(), unread.size());
    return unread.size();
  };
  EXPECT_TRUE(store.storage->Write(
      FromText<Signal>("id: '" + TestId(proto::id::SIGNAL, 1) + "' unseen_usec: 5 unread_usec: 5"),
      &changes));
  EXPECT_EQ(mark(TestId(proto::id::USER, 7)), 1u);
  EXPECT_EQ(mark(store.user_id), 0u);
}

// A person may be a member twice; one record going must not take what the other gives.
TEST(LocalIndexesTest, EachMembershipStandsForItself) {
  LocalIndexes indexes("self");
  struct Step {
    const char* member;
    const char* found;  // the record that stands for the user; null: none does
  };
  // The steps run in order on the same indexes. S1 takes the place of its temporary id, and S2
  // doesn't displace S3, since the greatest id stands for the user. When S3 goes by its level and
  // S2 by deletion, the next lower one takes over, until none is left.
  const Step steps[] = {
      {"id: 'temp:S1'", "temp:S1"},
      {"id: 'S1' temp_id: 'temp:S1'", "S1"},
      {"id: 'S3'", "S3"},
      {"id: 'S2'", "S3"},
      {"id: 'S3' level: REMOVED", "S2"},
      {"id: 'S2' deleted: true", "S1"},
      {"id: 'S1' deleted: true", nullptr},
  };
  for (const Step& step : steps) {
    SCOPED_TRACE(step.member);
    // One text serves both kinds of record, as they share the fields used here; only the company
    // id is added for the second.
    const std::string member = step.member + std::string(" user_id: 'user'");
    indexes.UpdateWorkgroupMember(FromText<WorkgroupMember>(member));
    indexes.UpdateCompanyMember(FromText<CompanyMember>(member + " company_id: 'company'"));
    // New in each step, so that a failed look-up shows as an empty id and not as the one found
    // before.
    std::string id;
    EXPECT_EQ(indexes.GetWorkgroupMemberIdForUser("user", &id), step.found != nullptr);
    EXPECT_EQ(id, step.found != nullptr ? step.found : "");
    EXPECT_EQ(indexes.IsCompanyMember("user", "company"), step.found != nullptr);
  }
}

class ContactListsTest : public ::testing::Test {
 protected:
  void Write(const Object& object) { EXPECT_TRUE(store_.storage->Write(object, &changes_)); }

  // The result of GetIndex is ignored, so a list that doesn't exist looks the same as an empty
  // one.
  std::vector<std::string> List(const std::string& name) const {
    std::vector<std::string> ids;
    store_.local_indexes->GetIndex(name, &ids);
    return ids;
  }

  // Replaces all device contacts, as the call it wraps does; an empty argument clears them.
  void SetDeviceContacts(const std::vector<std::string>& contacts) {
    std::vector<std::shared_ptr<const proto::users::AddressBookContact>> device_contacts;
    for (const std::string& contact : contacts) {
      device_contacts.push_back(std::make_shared<proto::users::AddressBookContact>(
          FromText<proto::users::AddressBookContact>(contact)));
    }
    store_.local_indexes->SetDeviceContacts(device_contacts, store_.storage.get(), &changes_);
  }

  std::vector<std::string> Search(const std::string& query) {
    autocomplete::Results results;
    // The mask sets every option bit except those of WITH_TABLE.
    store_.local_indexes->autocomplete()->Search(query, &results,
                                                 ~uint32_t{autocomplete::WITH_TABLE});
    std::vector<std::string> ids;
    // Flattens the groups and keeps their order, so a test can compare ids alone.
    for (const auto& group : results.results()) {
      for (const auto& entry : group.entries()) ids.push_back(entry.id());
    }
    return ids;
  }

  TestStore store_;
  Changes changes_{Changes::kLocalStep};
};

TEST_F(ContactListsTest, ContactsOfTheCompanyAndContactsToShareWith) {
  const std::string company = TestId(proto::id::COMPANY, 1);
  // The contact and its user get the same number, so the company member with user 2 below belongs
  // to contact 2.
  const auto contact = [&](int number, const std::string& more) {
    Contact contact = FromText<Contact>(more);
    contact.set_id(TestId(proto::id::CONTACT, number));
    contact.set_user_id(TestId(proto::id::USER, number));
    Write(contact);
  };
  contact(1, "affinity: 0");
  contact(2, "affinity: 0.5");
  // NaN has to end up in a fixed place, after the zero, instead of upsetting the sort.
  contact(3, "affinity: nan");
  contact(4, "affinity: 0.7");
  contact(5, "affinity: 0");
  // This one and the next have the highest affinity, so they would head the sharing list if the
  // filter let them through.
  contact(6, "affinity: 0.9 disabled: true");
  contact(7, "affinity: 0.9 robot: true");
  EXPECT_THAT(List("Contact/sharing"), IsEmpty()) << "the user's company isn't known";

  // The user and the members arrive after the contacts, so the lists must be made again from what
  // is already stored.
  Write(FromText<User>("id: '" + store_.user_id + "' company_data { id: '" + company + "' }"));
  for (const int member : {1, 2, 3}) {
    Write(FromText<CompanyMember>("id: '" + TestId(proto::id::COMPANY_MEMBER, member) +
                                  "' company_id: '" + company + "' user_id: '" +
                                  TestId(proto::id::USER, member) + "'"));
  }
  const auto id = [](int number) { return TestId(proto::id::CONTACT, number); };
  // By affinity: 0.5, then 0, then NaN.
  EXPECT_THAT(List("Contact/site"), ElementsAre(id(2), id(1), id(3)));
  // Contact 4 isn't a member and gets in by its 0.7. Contact 5, with 0 and no membership, stays
  // out.
  EXPECT_THAT(List("Contact/sharing"), ElementsAre(id(4), id(2), id(1), id(3)));
}

TEST_F(ContactListsTest, TheAddressBookMergesItsSources) {
  Write(FromText<ServiceImport>("id: '" + TestId(proto::id::SERVICE_IMPORT, 1) + "'" + R"(
      existing_contact_emails: 'known@x.test'
      contacts { name: 'Ann' emails: 'ann@acme.test' affinity: 2 }
      contacts { name: 'Known' emails: 'new@x.test' emails: 'known@x.test' }
      contacts { name: 'Zoe' phone_numbers: '555' affinity: 3 }
      contacts { name: 'Odd' emails: 'odd@acme.test' affinity: nan }
      contacts { emails: 'nameless@x.test' })"));
  // Ann Lee joins Ann through her second address, and Z joins Zoe through the number 555. Nobody
  // has neither address nor number and can't be filed.
  SetDeviceContacts({"name: 'Ann Lee' emails: 'ann@home.test' emails: 'ann@acme.test' affinity: 9",
                     "name: 'Z' phone_numbers: '555' emails: 'zoe@x.test'",
                     "name: 'Bob' emails: 'bob@x.test' affinity: 2", "name: 'Nobody'"});
  // Equal affinities go by name. Phone numbers name a contact only where it has no address.
  const std::vector<std::string> all = {"zoe@x.test", "ann@acme.test", "bob@x.test",
                                        "odd@acme.test"};
  // Zoe with 3 comes first, Ann and Bob share 2, and NaN goes last. Zoe's id is the address that
  // the device added, not her number.
  EXPECT_EQ(List("AddressBookContact/affinity"), all);
  EXPECT_EQ(List("AddressBookContact/site"), all) << "the user's company isn't known";
  proto::users::AddressBookContact ann;
  // Looked up by an address that only the device gave. The id and the affinity still come from the
  // import, while the longer name comes from the device.
  ASSERT_TRUE(store_.local_indexes->GetAddressBookContact("ann@home.test", &ann));
  EXPECT_EQ(ann.id(), "ann@acme.test");
  EXPECT_EQ(ann.name(), "Ann Lee");
  EXPECT_EQ(ann.affinity(), 2);

  const std::string company = TestId(proto::id::COMPANY, 1);
  // The address book finds the company through company_id and needs the stored Company for its
  // domain, whereas the contact lists take the id from company_data.
  Write(FromText<User>("id: '" + store_.user_id + "' company_id: '" + company + "'"));
  Write(FromText<Company>("id: '" + company + "' domain: 'acme.test'"));
  EXPECT_THAT(Search("bob"), ElementsAre("bob@x.test"));
  // Clearing the device's contacts merges again from the import alone, now with acme.test known.
  SetDeviceContacts({});
  // Without the device's address Zoe goes by her number again, and her affinity of 3 keeps her
  // first.
  EXPECT_THAT(List("AddressBookContact/affinity"),
              ElementsAre("555", "ann@acme.test", "odd@acme.test"));
  // Zoe has no e-mail address to compare with the domain, so she isn't on the site list.
  EXPECT_THAT(List("AddressBookContact/site"), ElementsAre("ann@acme.test", "odd@acme.test"));
  // Those that are gone can't be found any more.
  EXPECT_THAT(Search("bob"), IsEmpty());
  EXPECT_THAT(Search("zoe"), ElementsAre("555"));
  EXPECT_THAT(Search("ann"), ElementsAre("ann@acme.test"));
}

}  // namespace
}  // namespace syncer::testing
