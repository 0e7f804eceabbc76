#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;

class LookupsTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(LookupsTest, SearchesTheKindsAskedFor) {
  const auto found = [&](const std::string& kinds) {
    return Call<calls::SearchAutocomplete>("query: 'trav' kinds: " + kinds)
               .value()
               .DebugString()
               .find(ids["thread"]) != std::string::npos;
  };
  EXPECT_TRUE(found("16"));
  EXPECT_TRUE(found("0x100000010"));
  EXPECT_FALSE(found("8"));
}

TEST_F(LookupsTest, FindsTheThreadOfADocumentByAReplacedId) {
  ids["new"] = Call<calls::CreateDocument>("").value().thread_id();
  ids["new_document"] = Stored<Thread>("new").document_id();
  Upload();
  EXPECT_EQ(Call<calls::GetThreadIdForDocId>("document_id: $new_document").value().thread_id(),
            Stored<Thread>("new").id());
  EXPECT_FALSE(Call<calls::GetThreadIdForDocId>("document_id: $thread"));
}

TEST_F(LookupsTest, KeepsTheThreadsWithLiveTables) {
  Push(
      "documents { id: $document root_id: $thread thread_id: $thread table_metadatas { metadatas "
      "{} } }");
  EXPECT_THAT(Call<calls::GetThreadIdsWithTablesFromList>("thread_ids: [$thread, $chat, $thread]")
                  .value()
                  .thread_ids(),
              ElementsAre(ids["thread"], ids["thread"]));
}

}  // namespace
}  // namespace syncer
