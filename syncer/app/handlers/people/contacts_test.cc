#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::TestId;

class ContactsTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(ContactsTest, FindsAndRemovesAContact) {
  EXPECT_EQ(Call<calls::ContactGet>("user_id: $friend").value().contact_id(), ids["contact"]);
  EXPECT_EQ(Call<calls::ContactGet>("thread_id: $chat").value().contact_id(), ids["contact"]);
  EXPECT_FALSE(Call<calls::ContactGet>("user_id: $me thread_id: $chat").value().has_contact_id());
  EXPECT_FALSE(Call<calls::RemoveContact>("contact_id: $friend"));
  ASSERT_TRUE(Call<calls::RemoveContact>("contact_id: $contact"));
  EXPECT_THAT(Stored<Contact>("contact").dirty(), ElementsAre(3));
  EXPECT_THAT(engine.database.Ids("Contact/affinity"), ElementsAre());
}

TEST_F(ContactsTest, TheDevicesAddressBookIsReplacedWhole) {
  ASSERT_TRUE(Call<calls::SaveDeviceContacts>("contacts { name: 'Cy' emails: 'cy@x.example' }"));
  ids["cy"] = engine.database.Ids("AddressBookContact/affinity").at(0);
  const std::string request = "address_book_contact_ids: ['unknown', $cy]";
  const auto found = Call<calls::AddressBookContactGet>(request);
  ASSERT_EQ(found.value().contacts_size(), 1);
  EXPECT_EQ(found->contacts(0).name(), "Cy");
  ASSERT_TRUE(Call<calls::SaveDeviceContacts>(""));
  EXPECT_EQ(Call<calls::AddressBookContactGet>(request).value().contacts_size(), 0);
}

TEST_F(ContactsTest, TheMostTellingSubtitleWins) {
  ids["company"] = TestId(proto::id::COMPANY, 1);
  ids["employee"] = TestId(proto::id::COMPANY_MEMBER, 1);
  ids["group"] = TestId(proto::id::WORKGROUP, 1);
  ids["member"] = TestId(proto::id::WORKGROUP_MEMBER, 1);
  EXPECT_FALSE(Call<calls::GetHovercardInfo>("user_id: $friend"));
  const std::pair<const char*, const char*> steps[] = {
      {"companies { id: $company name: 'Firm' } users { id: $friend company_id: $company }",
       "Firm"},
      {"workgroups { id: $group name: 'Sales' } workgroup_members { id: $member workgroup_id: "
       "$group user_id: $friend }",
       "Firm"},
      {"workgroups { id: $group name: 'Sales' domain: 'x.example' }", "Sales"},
      {"workgroup_members { id: $member workgroup_id: $group user_id: $friend email_address: 'w' }",
       "w"},
      {"company_members { id: $employee company_id: $company user_id: $friend }", "Firm"},
      {"company_members { id: $employee company_id: $company user_id: $friend email_address: 'c' }",
       "c"},
  };
  for (const auto& [pushed, subtitle] : steps) {
    Push(pushed);
    EXPECT_EQ(Call<calls::GetHovercardInfo>("user_id: $friend").value().subtitle(), subtitle)
        << pushed;
  }
}

}  // namespace
}  // namespace syncer
