// The signed-in user's settings and histories.

#include <algorithm>
#include <set>

#include "syncer/app/handlers/common/copy_field.h"
#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/people/element_preferences.h"

namespace syncer {
namespace {

using google::protobuf::RepeatedPtrField;
using Request = calls::UpdateUser::Request;

// What was picked goes to the end of the list, and leaves its old place. Deleted keys only leave.
template <typename Entry, typename KeyOf>
void MergeRecent(const RepeatedPtrField<Entry>& picked, const KeyOf& key_of,
                 RepeatedPtrField<Entry>* recent, const std::set<std::string>& deleted_keys = {}) {
  std::set<std::string> keys;
  for (const Entry& entry : picked) keys.insert(key_of(entry));
  recent->erase(std::remove_if(recent->begin(), recent->end(),
                               [&](const Entry& entry) { return keys.contains(key_of(entry)); }),
                recent->end());
  for (const Entry& entry : picked) {
    if (!deleted_keys.contains(key_of(entry))) *recent->Add() = entry;
  }
}

// What both UpdateUser and UpdateUserLimited can change.
template <typename AnyRequest>
void MergeUserLists(const AnyRequest& request, User* user) {
  if (request.has_element_preferences()) {
    MergeElementPreferences(request.element_preferences(), user->mutable_element_preferences(),
                            user->mutable_dirty_element_preferences());
    user->add_dirty(User::kElementPreferencesFieldNumber);
  }
  if (!request.recent_task_searches().empty()) {
    user->mutable_recent_task_searches()->MergeFrom(request.recent_task_searches());
    user->add_dirty(User::kRecentTaskSearchesFieldNumber);
  }
  if (!request.recently_picked_colors().empty()) {
    const auto color = [](const auto& entry) { return entry.color(); };
    MergeRecent(request.recently_picked_colors(), color, user->mutable_recently_picked_colors());
    user->add_dirty(User::kRecentlyPickedColorsFieldNumber);
  }
  if (!request.recently_picked_stickers().empty()) {
    const auto id = [](const auto& entry) { return entry.sticker().id(); };
    MergeRecent(request.recently_picked_stickers(), id, user->mutable_recently_picked_stickers());
    user->add_dirty(User::kRecentlyPickedStickersFieldNumber);
  }
  if (!request.recently_picked_emojis().empty()) {
    const auto name = [](const auto& entry) { return entry.emoji_name(); };
    MergeRecent(request.recently_picked_emojis(), name, user->mutable_recently_picked_emojis());
    user->add_dirty(User::kRecentlyPickedEmojisFieldNumber);
  }
  if (!request.recently_picked_images().empty()) {
    const auto hash = [](const auto& entry) { return entry.original().hash(); };
    std::set<std::string> deleted;
    for (const auto& image : request.recently_picked_images()) {
      if (image.deleted()) deleted.insert(hash(image));
    }
    MergeRecent(request.recently_picked_images(), hash, user->mutable_recently_picked_images(),
                deleted);
    user->add_dirty(User::kRecentlyPickedImagesFieldNumber);
  }
}

// The settings that are more than a copy. Each tells whether its field is to be marked.

bool SetNotificationSettings(const Request& request, User* user) {
  const proto::users::NotificationSettings& from = request.notification_settings();
  proto::users::NotificationSettings* const to = user->mutable_notification_settings();
  if (from.has_mobile_settings()) to->set_mobile_settings(from.mobile_settings());
  if (from.has_desktop_settings()) to->set_desktop_settings(from.desktop_settings());
  if (from.has_mobile_chat_settings()) to->set_mobile_chat_settings(from.mobile_chat_settings());
  if (from.has_desktop_chat_settings()) to->set_desktop_chat_settings(from.desktop_chat_settings());
  return true;
}

bool SetUsageMilestones(const Request& request, User* user) {
  proto::users::UsageMilestones* const milestones = user->mutable_usage_milestones();
  for (const std::string& name : request.usage_milestones()) {
    const auto* const field = milestones->GetDescriptor()->FindFieldByName(name);
    if (field != nullptr) milestones->GetReflection()->SetBool(milestones, field, true);
  }
  return true;
}

bool AddSeenLocations(const Request& request, User* user) {
  User::FeatureUsage* const usage = user->mutable_feature_usage();
  usage->mutable_scoped_search_nux_seen_locations()->MergeFrom(
      request.scoped_search_nux_seen_locations());
  usage->add_dirty(User::FeatureUsage::kScopedSearchNuxSeenLocationsFieldNumber);
  return true;
}

auto FindEmail(RepeatedPtrField<proto::users::Email>* emails, const proto::users::Email& wanted) {
  return std::find_if(emails->begin(), emails->end(),
                      [&](const auto& email) { return email.address() == wanted.address(); });
}

bool SetNotificationEmail(const Request& request, User* user) {
  const bool send = request.notification_email().send_notifications();
  const auto email = FindEmail(user->mutable_emails(), request.notification_email());
  if (email == user->mutable_emails()->end() || email->send_notifications() == send) return false;
  email->set_send_notifications(send);
  return true;
}

bool SetGender(const Request& request, User* user) {
  if (request.gender() == user->gender()) return false;
  user->set_gender(request.gender());
  return true;
}

bool RemoveUnverifiedEmail(const Request& request, User* user) {
  const auto email = FindEmail(user->mutable_unverified_emails(), request.email_to_remove());
  if (email == user->mutable_unverified_emails()->end()) return false;
  user->mutable_unverified_emails()->erase(email);
  return true;
}

// An empty id stands in for an empty list, which a request can't tell from none.
bool SetPersonalTaskThreads(const Request& request, User* user) {
  user->clear_personal_task_thread_ids();
  for (const std::string& id : request.personal_task_thread_ids()) {
    if (!id.empty()) user->add_personal_task_thread_ids(id);
  }
  return true;
}

struct Setting {
  int request_field;
  int user_field;
  bool (*apply)(const Request& request, User* user) = nullptr;  // null for a plain copy
};

// In the order of their marks.
constexpr Setting kSettings[] = {
    {Request::kSeenSignalsUsecFieldNumber, User::kSeenSignalsUsecFieldNumber},
    {Request::kReadSignalsUsecFieldNumber, User::kReadSignalsUsecFieldNumber},
    {Request::kNotificationSettingsFieldNumber, User::kNotificationSettingsFieldNumber,
     SetNotificationSettings},
    {Request::kUsageMilestonesFieldNumber, User::kUsageMilestonesFieldNumber, SetUsageMilestones},
    {Request::kScopedSearchNuxSeenLocationsFieldNumber, User::kFeatureUsageFieldNumber,
     AddSeenLocations},
    {Request::kLocalDocumentSnapshotsRequestFieldNumber,
     User::kLocalDocumentSnapshotsRequestFieldNumber},
    {Request::kCountryFieldNumber, User::kCountryFieldNumber},
    {Request::kLanguageFieldNumber, User::kLanguageFieldNumber},
    {Request::kDigestEmailsEnabledFieldNumber, User::kDigestEmailsEnabledFieldNumber},
    {Request::kSignalEmailsEnabledFieldNumber, User::kSignalEmailsEnabledFieldNumber},
    {Request::kNotificationEmailFieldNumber, User::kEmailsFieldNumber, SetNotificationEmail},
    {Request::kGenderFieldNumber, User::kGenderFieldNumber, SetGender},
    {Request::kEmailToRemoveFieldNumber, User::kUnverifiedEmailsFieldNumber, RemoveUnverifiedEmail},
    {Request::kPicturesFieldNumber, User::kPicturesFieldNumber},
    {Request::kUserPreferencesFieldNumber, User::kUserPreferencesFieldNumber},
    {Request::kIncentivesFieldNumber, User::kIncentivesFieldNumber},
    {Request::kControlFlowStatesFieldNumber, User::kControlFlowStatesFieldNumber},
    {Request::kUserProgressFieldNumber, User::kUserProgressFieldNumber},
    {Request::kFullstoryOptOutFieldNumber, User::kFullstoryOptOutFieldNumber},
    {Request::kSurveysProgressFieldNumber, User::kSurveysProgressFieldNumber},
    {Request::kTermsUpdateStatusFieldNumber, User::kTermsUpdateStatusFieldNumber},
    {Request::kElementsExplorerSeenConfigIdsFieldNumber,
     User::kElementsExplorerSeenConfigIdsFieldNumber},
    {Request::kTasksHideUsecFieldNumber, User::kTasksHideUsecFieldNumber},
    {Request::kPersonalTaskThreadIdsFieldNumber, User::kPersonalTaskThreadIdsFieldNumber,
     SetPersonalTaskThreads},
    {Request::kSnakeHighScoreFieldNumber, User::kSnakeHighScoreFieldNumber},
    {Request::kBannerDismissedSequenceFieldNumber, User::kBannerDismissedSequenceFieldNumber},
};

}  // namespace

bool Handlers::UpdateUser(const calls::UpdateUser::Request& request, calls::UpdateUser::Response*,
                          Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  edit.Put(user);
  MergeUserLists(request, user);
  for (const Setting& setting : kSettings) {
    if (!HasField(request, setting.request_field)) continue;
    if (setting.apply == nullptr) {
      CopyField(request, setting.request_field, user, setting.user_field);
    } else if (!setting.apply(request, user)) {
      continue;
    }
    edit.Mark(user, setting.user_field);
  }
  if (!request.personal_task_thread_ids().empty()) {
    for (std::string& id : *user->mutable_personal_task_thread_ids()) id = edit.RealId(id);
  }
  return edit.Commit();
}

bool Handlers::UpdateUserLimited(const calls::UpdateUserLimited::Request& request,
                                 calls::UpdateUserLimited::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  edit.Put(user);
  MergeUserLists(request, user);
  if (request.has_selected_slide_layout_picker_tab_id()) {
    user->set_selected_slide_layout_picker_tab_id(request.selected_slide_layout_picker_tab_id());
    edit.Mark(user, User::kSelectedSlideLayoutPickerTabIdFieldNumber);
  }
  return edit.Commit();
}

}  // namespace syncer
