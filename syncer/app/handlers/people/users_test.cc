/*
 * Checks what two calls, UpdateUser and UpdateUserLimited, do to the stored user record. A test
 * first pushes a user as its starting state, then sends one request in protobuf text, and last
 * compares the record stored under "me" or asks whether the database is dirty. The dirty numbers
 * in the expected texts are the numbers of the fields marked as changed, so they fail a handler
 * that sets a value without marking it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

class UsersTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Compares the fields that the text sets.
  void ExpectMe(const std::string& text) {
    EXPECT_THAT(Stored<User>("me"), testing::HasFields(ids.Expand(text)));
  }
};

// One text, copied, serves both as request and as expectation, for the fields that keep their name
// and shape on the way into the record. Fields that the handler reshapes are written out
// separately on both sides.
TEST_F(UsersTest, EachSettingReachesItsField) {
  Push(R"(users { id: $me emails { address: "a" } emails { address: "b" } pictures { url: "old" }
                  unverified_emails { address: "c" } unverified_emails { address: "d" } })");
  const std::string copied = R"(
      seen_signals_usec: 1 read_signals_usec: 2 local_document_snapshots_request {} country: "de" language: "fr"
      digest_emails_enabled: false signal_emails_enabled: true gender: FEMALE pictures { url: "new" }
      user_preferences { default_theme {} } incentives {} control_flow_states {} user_progress {} fullstory_opt_out: true
      surveys_progress {} terms_update_status {} elements_explorer_seen_config_ids {} tasks_hide_usec: 3
      snake_high_score: 4 banner_dismissed_sequence: 5 )";
  // "no_such" and the empty thread id are there to be dropped. The two addresses test different
  // lists: "b" is among emails, "c" among unverified_emails.
  ASSERT_TRUE(Call<calls::UpdateUser>(copied + R"(
      notification_settings { show_in_inbox: false mute_broadcast: true } usage_milestones: ["sent_message", "no_such"]
      scoped_search_nux_seen_locations: 1 notification_email { address: "b" send_notifications: false }
      email_to_remove { address: "c" } personal_task_thread_ids: ["", $thread] recent_task_searches {})"));
  // The milestone name has become a flag, and the search count sits in feature_usage, which
  // carries its own dirty mark. Address "b" is changed in its place, "c" is gone, and the picture
  // "new" has replaced "old".
  ExpectMe(copied + R"(
      notification_settings {} usage_milestones { sent_message: true } feature_usage { dirty: 2 scoped_search_nux_seen_locations: 1 }
      emails { address: "a" } emails { address: "b" send_notifications: false } unverified_emails { address: "d" }
      personal_task_thread_ids: $thread recent_task_searches {}
      dirty: [81, 30, 106, 39, 24, 96, 68, 76, 51, 37, 38, 23, 7, 40, 13, 55, 56, 57, 58, 73, 78, 83, 80, 91, 90, 97, 109])");
}

// Address "a" is under emails and not under unverified_emails, so the request to remove it must
// leave it alone.
TEST_F(UsersTest, WhatChangesNothingIsNotMarked) {
  Push("users { id: $me gender: FEMALE emails { address: 'a' } }");
  ASSERT_TRUE(Call<calls::UpdateUser>(
      "gender: FEMALE notification_email { address: 'a' } email_to_remove { address: 'a' }"));
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(UsersTest, WhatIsPickedGoesToTheEnd) {
  Push(R"(users { id: $me
      recently_picked_colors [{ color: "A" }, { color: "B" }, { color: "C" }]
      recently_picked_stickers [{}, { sticker { id: "s" } }]
      recently_picked_emojis [{ emoji_name: "x" }, { emoji_name: "y" }]
      recently_picked_images [{ original { hash: "1" } }, { original { hash: "2" } }]
      element_preferences { element_config_id: "e" prefs [{ key: "gone" value: "1" }, { key: "kept" value: "2" }] } })");
  ASSERT_TRUE(Call<calls::UpdateUserLimited>(R"(
      recently_picked_colors { color: "B" last_use_usec: 7 } recently_picked_stickers {} recently_picked_emojis { emoji_name: "x" }
      recently_picked_images [{ original { hash: "1" } }, { original { hash: "1" } deleted: true }, { original { hash: "3" } }]
      element_preferences { element_config_id: "e" prefs [{ key: "gone" }, { key: "new" value: "3" }] }
      selected_slide_layout_picker_tab_id: "tab")"));
  // B moves behind C and takes its new time. The images go from 1, 2 to 2, 1 by the first pick, to
  // 2 by the deletion, and to 2, 3 by the last. The key "gone" came without a value and is
  // dropped, yet dirty_element_preferences still names it beside "new".
  ExpectMe(R"(
      recently_picked_colors [{ color: "A" }, { color: "C" }, { color: "B" last_use_usec: 7 }]
      recently_picked_stickers [{ sticker { id: "s" } }, {}]
      recently_picked_emojis [{ emoji_name: "y" }, { emoji_name: "x" }]
      recently_picked_images [{ original { hash: "2" } }, { original { hash: "3" } }]
      element_preferences { element_config_id: "e" prefs [{ key: "new" value: "3" }, { key: "kept" value: "2" }] }
      dirty_element_preferences { element_config_id: "e" keys: ["gone", "new"] }
      selected_slide_layout_picker_tab_id: "tab" dirty: [74, 84, 86, 87, 98, 108])");
}

}  // namespace
}  // namespace syncer
