// Making and deleting documents, and their settings. What is typed comes through editor.cc.

#include <algorithm>

#include "syncer/app/handlers/common/copy_field.h"
#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

using proto::folders::FolderEnum;

constexpr int kMaxSnippetPictures = 3;

// What the folder of a new document means for it.
struct Filing {
  bool personal;
  std::string second_folder_id;  // empty for none
};

Filing ChooseFiling(ReplicaReader* reader, const User& user, const Folder& folder,
                    const std::vector<Workgroup>& workgroups) {
  const bool personal = folder.folder_type() != FolderEnum::SHARED;
  if (folder.id() == user.desktop_folder_id()) {
    const std::optional<Company> company = reader->Get<Company>(user.company_data().id());
    if (company && !company->domain_sharing_folder_id().empty())
      return {false, company->domain_sharing_folder_id()};
  } else if (folder.id() == user.starred_folder_id()) {
    return {personal, user.personal_folder_id()};
  } else if (folder.inherit_mode() == FolderEnum::INHERIT) {
    // Who writes in an open workgroup without belonging to it must find the document again.
    const bool open = std::any_of(
        workgroups.begin(), workgroups.end(),
        [&](const Workgroup& workgroup) { return WholeCompanyMayEdit(workgroup, user); });
    if (open && !CollectFolderMemberUserIds(reader, folder.parent_id()).contains(user.id())) {
      return {personal, user.archive_folder_id()};
    }
  }
  return {personal, ""};
}

std::unique_ptr<Thread> NewDocumentThread(const std::string& shard_chars,
                                          const std::string& author_id, int64_t now) {
  auto thread = NewRecord<Thread>(proto::id::THREAD);
  thread->set_id(ID::NewTempThreadId(shard_chars));
  thread->set_author_id(author_id);
  thread->set_inbox_position(now);
  thread->add_permits(proto::access::ALL);
  thread->add_reachable_permits(proto::access::ALL);
  thread->mutable_inbox_record()->set_effective_title("Untitled");
  return thread;
}

std::unique_ptr<Document> NewDocument(const calls::CreateDocument::Request& request,
                                      const User& user, const std::string& thread_id, int64_t now) {
  auto document = NewRecord<Document>(proto::id::DOCUMENT);
  document->set_thread_id(thread_id);
  document->set_root_id(thread_id);
  document->set_title(request.title());
  document->set_updated_usec(now);
  document->set_has_spreadsheets_cell_formats(true);
  document->set_has_10x_format(request.has_10x_format());
  document->set_country_code(request.country_code());
  if (request.has_theme()) {
    document->mutable_theme()->set_type(request.theme());
  } else if (user.user_preferences().has_default_theme()) {
    document->mutable_theme()->set_type(user.user_preferences().default_theme().type());
  } else {
    document->mutable_theme()->set_type(proto::threads::Theme::STORMGLOW_THEME);
  }
  if (request.has_miniapp_mode_type() &&
      request.miniapp_mode_type() != proto::threads::MiniAppMode::NONE) {
    document->mutable_miniapp_mode()->set_type(request.miniapp_mode_type());
  }
  if (request.has_show_outline()) document->set_show_outline(request.show_outline());
  if (request.has_print_options()) *document->mutable_print_options() = request.print_options();
  return document;
}

// The author hears of the document as of the folder that it was made in.
std::unique_ptr<ThreadMember> NewAuthorMember(const Thread& thread, const Folder& folder,
                                              int64_t now) {
  auto member = CreateOwnThreadMember(thread.id(), thread.author_id(), now);
  member->set_folder_notification_level(folder.notification_level());
  if (folder.has_notification_settings())
    *member->mutable_folder_notification_settings() = folder.notification_settings();
  return member;
}

void AddSnippetPictures(const std::set<std::string>& user_ids, Thread* thread) {
  Thread::InboxRecord* const record = thread->mutable_inbox_record();
  record->add_snippet_picture_user_ids(thread->author_id());
  for (const std::string& user_id : user_ids) {
    if (record->snippet_picture_user_ids_size() == kMaxSnippetPictures) return;
    if (user_id != thread->author_id()) record->add_snippet_picture_user_ids(user_id);
  }
}

using Update = calls::UpdateDocument::Request;

// From the request's field to the document's, in the order of their marks.
constexpr std::pair<int, int> kDocumentSettings[] = {
    {Update::kMiniappModeFieldNumber, Document::kMiniappModeFieldNumber},
    {Update::kThemeFieldNumber, Document::kThemeFieldNumber},
    {Update::kTitleFieldNumber, Document::kTitleFieldNumber},
    {Update::kLocalTimeOffsetFieldNumber, Document::kLocalTimeOffsetFieldNumber},
    {Update::kSavingEnabledFieldNumber, Document::kSavingEnabledFieldNumber},
    {Update::kShowOutlineFieldNumber, Document::kShowOutlineFieldNumber},
    {Update::kShowPageDividersFieldNumber, Document::kShowPageDividersFieldNumber},
    {Update::kPrintOptionsFieldNumber, Document::kPrintOptionsFieldNumber},
    {Update::kLocalTimeOffsetUpdatedSecFieldNumber,
     Document::kLocalTimeOffsetUpdatedSecFieldNumber},
    {Update::kDisableEditsStateFieldNumber, Document::kDisableEditsStateFieldNumber},
};

}  // namespace

bool Handlers::CreateDocument(const calls::CreateDocument::Request& request,
                              calls::CreateDocument::Response* response, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  if (!user) return false;
  const std::optional<Folder> folder =
      edit.Get<Folder>(request.has_folder_id() ? request.folder_id() : user->personal_folder_id());
  std::vector<Workgroup> workgroups;
  if (!folder || !GetRootFolderWorkgroups(&edit, *folder, &workgroups)) return false;
  const Filing filing = ChooseFiling(&edit, *user, *folder, workgroups);

  const int64_t now = timestamp();
  const std::string shard_chars = ID::FifteenBitsToString(ID::RandomFifteenBits());
  Thread* const thread = edit.Add(NewDocumentThread(shard_chars, user_id_, now));
  thread->set_personal(filing.personal);
  if (!filing.personal) AddSnippetPictures(CollectFolderMemberUserIds(&edit, folder->id()), thread);
  if (request.has_miniapp_mode_type())
    thread->mutable_inbox_record()->set_miniapp_mode_type(request.miniapp_mode_type());

  Document* const document = edit.Add(NewDocument(request, *user, thread->id(), now));
  document->set_copy_document_id(edit.RealId(request.copy_document_id()));
  document->set_shard_chars(shard_chars);
  thread->set_document_id(document->id());

  edit.Add(NewAuthorMember(*thread, *folder, now));
  AddPlacement(&edit, folder->id(), thread->id(), request.at_end());
  if (!filing.second_folder_id.empty())
    AddPlacement(&edit, filing.second_folder_id, thread->id(), request.at_end());
  response->set_thread_id(thread->id());
  metrics_->Record("create_document", {{"folder_id", folder->id()}});
  return edit.Commit();
}

bool Handlers::UpdateDocument(const calls::UpdateDocument::Request& request,
                              calls::UpdateDocument::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Document* const document = edit.Read<Document>(request.document_id());
  Thread* const thread = document != nullptr ? edit.Read<Thread>(document->thread_id()) : nullptr;
  if (thread == nullptr) return false;
  edit.Put(document);
  for (const auto& [from, to] : kDocumentSettings) {
    if (!HasField(request, from)) continue;
    CopyField(request, from, document, to);
    edit.Mark(document, to);
  }
  if (request.has_country_code() && request.country_code() != document->country_code()) {
    document->set_country_code(request.country_code());
    edit.Mark(document, Document::kCountryCodeFieldNumber);
  }
  if (request.has_country_code_ever_changed() &&
      request.country_code_ever_changed() != document->country_code_ever_changed()) {
    document->set_country_code_ever_changed(request.country_code_ever_changed());
    edit.Mark(document, Document::kCountryCodeEverChangedFieldNumber);
  }

  // The service works these out by itself; this only shows them in the inbox at once.
  if (request.has_miniapp_mode()) {
    thread->mutable_inbox_record()->set_miniapp_mode_type(request.miniapp_mode().type());
    edit.Put(thread);
  }
  if (request.has_title()) {
    thread->mutable_inbox_record()->set_effective_title(request.title());
    edit.Put(thread);
  }
  return edit.Commit();
}

bool Handlers::DeleteDocument(const calls::DeleteDocument::Request& request,
                              calls::DeleteDocument::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Document* const document = edit.Read<Document>(request.document_id());
  Thread* const thread = document != nullptr ? edit.Read<Thread>(document->thread_id()) : nullptr;
  if (thread == nullptr) return false;
  document->set_deleted(true);
  edit.Mark(document, Document::kDeletedFieldNumber);
  thread->clear_document_id();
  edit.Mark(thread, Thread::kDocumentIdFieldNumber);
  metrics_->Record("delete_document",
                   {{"thread_id", thread->id()}, {"document_id", document->id()}});
  return edit.Commit() && DeleteFolderObjectsForObject(&edit, thread->id(), "");
}

bool Handlers::ToggleSectionCheckedState(const calls::ToggleSectionCheckedState::Request& request,
                                         calls::ToggleSectionCheckedState::Response*,
                                         Changes* changes) {
  LocalEdit edit(database_, changes);
  Section* const section = edit.Read<Section>(request.section_id());
  if (section == nullptr) return false;
  const bool checked = request.has_checked() ? request.checked() : !section->attributes().checked();
  section->mutable_attributes()->set_checked(checked);
  section->set_updated_usec(timestamp());
  edit.Mark(section, Section::kAttributesFieldNumber);
  return edit.Commit();
}

}  // namespace syncer
