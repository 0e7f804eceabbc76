#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::TestId;

class CompaniesTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  CompaniesTest() {
    ids["company"] = TestId(proto::id::COMPANY, 1);
    ids["member"] = TestId(proto::id::COMPANY_MEMBER, 1);
    Push(R"(companies { id: $company name: "Old" slack_teams { team_id: "t" } }
            company_members { id: $member root_id: $company company_id: $company user_id: $friend })");
  }
};

TEST_F(CompaniesTest, MembersAreDisabledAndInvited) {
  const auto found = Call<calls::GetCompanyMemberIdsByUserIds>("user_ids: [$me, $friend]");
  ASSERT_EQ(found.value().company_member_users_size(), 1);
  EXPECT_EQ(found->company_member_users(0).company_member_id(), ids["member"]);

  ASSERT_TRUE(Call<calls::UpdateCompanyMembers>(
      R"(company_id: $company disable_member_ids: [$member, $friend] invite_user_ids: $me)"));
  EXPECT_THAT(engine.database.Ids("CompanyMember/disabled/" + ids["company"]),
              ElementsAre(ids["member"]));
  EXPECT_THAT(TakeMetrics(), ElementsAre("disable_company_member company_id=" + ids["company"] +
                                         " user_id=" + ids["friend"]));
  ids["invitation"] = engine.database.Ids("InvitedCompanyMember/" + ids["company"]).at(0);
  Upload();

  ASSERT_TRUE(Call<calls::UpdateCompanyMembers>(
      R"(company_id: $company enable_member_ids: $member invite_contacts { emails: "c@x.example" }
      remove_invited_member_ids: $invitation remind_invited_member_ids: $invitation)"));
  EXPECT_FALSE(Stored<CompanyMember>("member").disabled());
  EXPECT_THAT(Stored<InvitedCompanyMember>("invitation").dirty(), ElementsAre(9, 13));
  const auto open = Listed<InvitedCompanyMember>("InvitedCompanyMember/" + ids["company"]);
  ASSERT_EQ(open.size(), 1u);
  EXPECT_EQ(open[0].email(), "c@x.example");
}

TEST_F(CompaniesTest, ALogoImageFindsItsPlace) {
  const std::pair<const char*, const char*> cases[] = {{"width: 5 height: 5", "new a b "},
                                                       {"width: 10 height: 10", "new b "},
                                                       {"width: 20 height: 9", "a new b "},
                                                       {"width: 30 height: 30", "a b new "}};
  for (const auto& [size, expected] : cases) {
    ASSERT_TRUE(Call<calls::UpdateCompany>(R"(company_id: $company logo_image { hash: "ignored" }
        logo { images { hash: "a" width: 10 height: 10 } images { hash: "b" width: 20 height: 20 } })"));
    ASSERT_TRUE(Call<calls::UpdateCompany>(
        std::string("company_id: $company logo_image { hash: 'new' ") + size + "}"));
    const Company company = Stored<Company>("company");
    std::string hashes;
    for (const auto& image : company.logo().images()) hashes += image.hash() + " ";
    EXPECT_EQ(hashes, expected);
  }
}

TEST_F(CompaniesTest, SettingsAreMarked) {
  ASSERT_TRUE(Call<calls::UpdateCompany>("company_id: $company slack_team { team_id: 'other' }"));
  EXPECT_FALSE(engine.database->IsDirty());
  ASSERT_TRUE(Call<calls::UpdateCompany>(
      R"(company_id: $company name: "New" subdomain: "new" slack_team { team_id: "t" settings { auto_join: true } }
      element_preferences { element_config_id: "e" prefs { key: "k" value: "v" } })"));
  const Company company = Stored<Company>("company");
  EXPECT_THAT(company.dirty(), ElementsAre(6, 24, 38, 60));
  EXPECT_TRUE(company.slack_teams(0).settings().auto_join());
  EXPECT_THAT(company.dirty_element_preferences(0).keys(), ElementsAre("k"));
}

}  // namespace
}  // namespace syncer
