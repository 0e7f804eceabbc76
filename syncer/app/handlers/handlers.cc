// The dispatcher: from a handler's number and its request as text to its response as text.

#include "syncer/app/handlers/handlers.h"

#include <functional>

#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"

namespace syncer {
namespace {

enum class Outcome { kDone, kBadRequest, kFailed, kBadResponse };

using Server =
    std::function<Outcome(Handlers* handlers, const std::string& serialized_request,
                          std::string* serialized_response, Changes* changes, bool pblite)>;

// Decodes, runs and encodes.
template <typename Request, typename Response>
Server Serve(bool (Handlers::*method)(const Request&, Response*, Changes*)) {
  return [method](Handlers* handlers, const std::string& serialized_request,
                  std::string* serialized_response, Changes* changes, bool pblite) {
    Request request;
    const bool parsed = pblite ? request.ParsePartialFromPbLiteString(serialized_request)
                               : request.ParseFromString(serialized_request);
    if (!parsed) return Outcome::kBadRequest;
    // The user interface gets the new state of all that changed along with the answer.
    changes->set_cache_policy(Changes::CachePolicy::kAll);
    Response response;
    if (!(handlers->*method)(request, &response, changes)) return Outcome::kFailed;
    const bool written = pblite ? response.SerializePartialToPbLiteString(serialized_response)
                                : response.SerializePartialToString(serialized_response);
    return written ? Outcome::kDone : Outcome::kBadResponse;
  };
}

// Null for the few numbers that have messages, but no handler in this client.
const Server* FindServer(calls::Handler handler) {
  static const auto& servers = *new std::map<calls::Handler, Server>{
      // engine.cc
      {calls::UPDATE_INBOX, Serve(&Handlers::UpdateInbox)},
      {calls::MARK_ROOT_IDS_CHECKSUMMED, Serve(&Handlers::MarkRootIdsChecksummed)},
      {calls::CHECKSUM_OBJECT, Serve(&Handlers::ChecksumObject)},
      {calls::DOWNLOAD_OBJECT, Serve(&Handlers::DownloadObject)},
      {calls::RECORD_METRICS, Serve(&Handlers::RecordMetrics)},
      {calls::LOAD_LOG_MESSAGES, Serve(&Handlers::LoadLogMessages)},
      {calls::DATABASE_IS_DIRTY, Serve(&Handlers::DatabaseIsDirty)},
      {calls::ROOT_ID_IS_CHECKSUMMED, Serve(&Handlers::RootIdIsChecksummed)},
      {calls::LOAD_OBJECT, Serve(&Handlers::LoadObject)},

      // loads/load_data.cc
      {calls::LOAD_DATA, Serve(&Handlers::LoadData)},

      // service/service_calls.cc
      {calls::RESPOND_TO_ACCESS_REQUESTS, Serve(&Handlers::RespondToAccessRequests)},
      {calls::REQUEST_ACCESS, Serve(&Handlers::RequestAccess)},
      {calls::MOVE_FOLDER, Serve(&Handlers::MoveFolder)},
      {calls::RECOVER_THREAD, Serve(&Handlers::RecoverThread)},
      {calls::WIPEOUT_THREAD, Serve(&Handlers::WipeoutThread)},
      {calls::RECORD_SEARCH_FEEDBACK, Serve(&Handlers::RecordSearchFeedback)},
      {calls::GET_SEARCH_FEEDBACK, Serve(&Handlers::GetSearchFeedback)},
      {calls::ELEMENT_LEAVE_FEEDBACK, Serve(&Handlers::ElementLeaveFeedback)},
      {calls::CONVERT_FOLDER_TO_WORKGROUP, Serve(&Handlers::ConvertFolderToWorkgroup)},
      {calls::RESOLVE_INVITE_LINK, Serve(&Handlers::ResolveInviteLink)},
      {calls::UPDATE_INSIGHTS_DATA, Serve(&Handlers::UpdateInsightsData)},
      {calls::GET_INSIGHTS_DATA, Serve(&Handlers::GetInsightsData)},

      // service/service_account.cc
      {calls::EDIT_PROFILE, Serve(&Handlers::EditProfile)},
      {calls::INVITE_ADDRESS_BOOK_CONTACTS, Serve(&Handlers::InviteAddressBookContacts)},
      {calls::MIGRATE_ACCOUNT_TO_SITE, Serve(&Handlers::MigrateAccountToSite)},
      {calls::CLONE_ACCOUNT_TO_SITE, Serve(&Handlers::CloneAccountToSite)},
      {calls::IMPORT_SERVICE_ADDRESS_BOOK, Serve(&Handlers::ImportServiceAddressBook)},
      {calls::ADD_CONTACTS, Serve(&Handlers::AddContacts)},

      // service/service_documents.cc
      {calls::RESTORE_DOCUMENT_VERSION, Serve(&Handlers::RestoreDocumentVersion)},
      {calls::FULL_TEXT_SEARCH, Serve(&Handlers::FullTextSearch)},
      {calls::REFETCH_FORMULA_IMPORTS, Serve(&Handlers::RefetchFormulaImports)},
      {calls::RESTORE_DOCUMENT_VERSION_FROM_HASH, Serve(&Handlers::RestoreDocumentVersionFromHash)},
      {calls::LOAD_DOCUMENT_VERSION, Serve(&Handlers::LoadDocumentVersion)},
      {calls::LOAD_DOCUMENT_VERSION_HISTORY, Serve(&Handlers::LoadDocumentVersionHistory)},
      {calls::UPDATE_SPREADSHEET_LINK, Serve(&Handlers::UpdateSpreadsheetLink)},

      // chat/messages.cc
      {calls::SEND_MESSAGE, Serve(&Handlers::SendMessage)},
      {calls::TOGGLE_MESSAGE_LIKE, Serve(&Handlers::ToggleMessageLike)},
      {calls::DELETE_MESSAGE, Serve(&Handlers::DeleteMessage)},
      {calls::UPDATE_MESSAGE, Serve(&Handlers::UpdateMessage)},

      // chat/start_thread.cc
      {calls::START_THREAD, Serve(&Handlers::StartThread)},

      // chat/threads.cc
      {calls::UPDATE_THREAD, Serve(&Handlers::UpdateThread)},
      {calls::DELETE_THREAD, Serve(&Handlers::DeleteThread)},

      // chat/thread_members.cc
      {calls::UPDATE_THREAD_MEMBERS, Serve(&Handlers::UpdateThreadMembers)},

      // chat/messaging_presence.cc
      {calls::GET_MESSAGING_PRESENCE, Serve(&Handlers::GetMessagingPresence)},
      {calls::GET_MESSAGING_USERS, Serve(&Handlers::GetMessagingUsers)},

      // chat/marks.cc
      {calls::THREAD_MARK_AS_READ, Serve(&Handlers::ThreadMarkAsRead)},
      {calls::MARK_ALL_THREADS_READ, Serve(&Handlers::MarkAllThreadsRead)},
      {calls::MARK_THREADS_AS_OBSERVED, Serve(&Handlers::MarkThreadsAsObserved)},
      {calls::HIDE_THREAD_SHARE_PROMO, Serve(&Handlers::HideThreadSharePromo)},
      {calls::MARK_SIGNALS_AS_SEEN, Serve(&Handlers::MarkSignalsAsSeen)},
      {calls::SET_SIGNALS_READ, Serve(&Handlers::SetSignalsRead)},

      // folders/folders.cc
      {calls::CREATE_CHILD_FOLDER, Serve(&Handlers::CreateChildFolder)},
      {calls::CREATE_SHARED_FOLDER, Serve(&Handlers::CreateSharedFolder)},
      {calls::CREATE_COLLECTION, Serve(&Handlers::CreateCollection)},
      {calls::FOLDER_DELETE_AND_ARCHIVE, Serve(&Handlers::FolderDeleteAndArchive)},
      {calls::DELETE_FOLDER, Serve(&Handlers::DeleteFolder)},

      // folders/folder_edits.cc
      {calls::UPDATE_FOLDER, Serve(&Handlers::UpdateFolder)},
      {calls::MOVE_FOLDER_OBJECT, Serve(&Handlers::MoveFolderObject)},
      {calls::UPDATE_FOLDER_OBJECT, Serve(&Handlers::UpdateFolderObject)},
      {calls::SET_FOLDER_WORKGROUP, Serve(&Handlers::SetFolderWorkgroup)},
      {calls::DELETE_FOLDER_OBJECT, Serve(&Handlers::DeleteFolderObject)},

      // folders/folder_members.cc
      {calls::UPDATE_FOLDER_MEMBERS, Serve(&Handlers::UpdateFolderMembers)},

      // folders/folder_queries.cc
      {calls::GET_MOVE_TARGET_FOLDERS, Serve(&Handlers::GetMoveTargetFolders)},
      {calls::FOLDER_CONTAINED_THREAD_COUNT, Serve(&Handlers::FolderContainedThreadCount)},
      {calls::GET_FOLDER_IDS_BY_ROOT_FOLDER_ID, Serve(&Handlers::GetFolderIdsByRootFolderId)},

      // folders/pins.cc
      {calls::PIN, Serve(&Handlers::Pin)},
      {calls::SIDEBAR_PIN, Serve(&Handlers::SidebarPin)},

      // folders/links.cc
      {calls::RESOLVE_SECRET_PATH, Serve(&Handlers::ResolveSecretPath)},
      {calls::IS_SAFE_TO_OPEN, Serve(&Handlers::IsSafeToOpen)},
      {calls::JOIN_THREAD, Serve(&Handlers::JoinThread)},
      {calls::JOIN_FOLDER, Serve(&Handlers::JoinFolder)},
      {calls::RECORD_OBJECT_VISIT, Serve(&Handlers::RecordObjectVisit)},
      {calls::RESOLVE_CHAT_SLUG, Serve(&Handlers::ResolveChatSlug)},
      {calls::RESOLVE_FOLDER_SLUG, Serve(&Handlers::ResolveFolderSlug)},

      // people/workgroups.cc
      {calls::UPDATE_WORKGROUP_MEMBERS, Serve(&Handlers::UpdateWorkgroupMembers)},
      {calls::CREATE_WORKGROUP, Serve(&Handlers::CreateWorkgroup)},
      {calls::UPDATE_WORKGROUP, Serve(&Handlers::UpdateWorkgroup)},
      {calls::MARK_WORKGROUPS_AS_OBSERVED, Serve(&Handlers::MarkWorkgroupsAsObserved)},
      {calls::PURGE_WORKGROUP, Serve(&Handlers::PurgeWorkgroup)},

      // people/companies.cc
      {calls::GET_COMPANY_MEMBER_IDS_BY_USER_IDS, Serve(&Handlers::GetCompanyMemberIdsByUserIds)},
      {calls::UPDATE_COMPANY_MEMBERS, Serve(&Handlers::UpdateCompanyMembers)},
      {calls::UPDATE_COMPANY, Serve(&Handlers::UpdateCompany)},

      // people/users.cc
      {calls::UPDATE_USER, Serve(&Handlers::UpdateUser)},
      {calls::UPDATE_USER_LIMITED, Serve(&Handlers::UpdateUserLimited)},

      // people/contacts.cc
      {calls::SAVE_DEVICE_CONTACTS, Serve(&Handlers::SaveDeviceContacts)},
      {calls::ADDRESS_BOOK_CONTACT_GET, Serve(&Handlers::AddressBookContactGet)},
      {calls::CONTACT_GET, Serve(&Handlers::ContactGet)},
      {calls::REMOVE_CONTACT, Serve(&Handlers::RemoveContact)},
      {calls::GET_HOVERCARD_INFO, Serve(&Handlers::GetHovercardInfo)},

      // documents/documents.cc
      {calls::CREATE_DOCUMENT, Serve(&Handlers::CreateDocument)},
      {calls::UPDATE_DOCUMENT, Serve(&Handlers::UpdateDocument)},
      {calls::DELETE_DOCUMENT, Serve(&Handlers::DeleteDocument)},
      {calls::TOGGLE_SECTION_CHECKED_STATE, Serve(&Handlers::ToggleSectionCheckedState)},

      // documents/editor.cc
      {calls::UPDATE_FROM_EDITOR, Serve(&Handlers::UpdateFromEditor)},
      {calls::GET_EDITOR_DIAGNOSTIC_REPORT, Serve(&Handlers::GetEditorDiagnosticReport)},
      {calls::RECORD_EDITOR_LOAD, Serve(&Handlers::RecordEditorLoad)},
      {calls::SAVE_LOCAL_DOCUMENT_SNAPSHOT, Serve(&Handlers::SaveLocalDocumentSnapshot)},
      {calls::GET_LOCAL_DOCUMENT_SNAPSHOTS, Serve(&Handlers::GetLocalDocumentSnapshots)},

      // documents/elements.cc
      {calls::GET_ELEMENT_FRAME, Serve(&Handlers::GetElementFrame)},
      {calls::GET_ELEMENT_RESOURCE_FILE_PATH, Serve(&Handlers::GetElementResourceFilePath)},
      {calls::DEBUG_ELEMENT_CONFIG, Serve(&Handlers::DebugElementConfig)},

      // people/tasks.cc
      {calls::UPDATE_TASKS, Serve(&Handlers::UpdateTasks)},

      // lookups.cc
      {calls::GET_THREAD_ID_FOR_DOC_ID, Serve(&Handlers::GetThreadIdForDocId)},
      {calls::SEARCH_AUTOCOMPLETE, Serve(&Handlers::SearchAutocomplete)},
      {calls::GET_THREAD_IDS_WITH_TABLES_FROM_LIST,
       Serve(&Handlers::GetThreadIdsWithTablesFromList)},
      {calls::GET_DOC_PHRASES, Serve(&Handlers::GetDocPhrases)},
  };
  const auto found = servers.find(handler);
  return found != servers.end() ? &found->second : nullptr;
}

}  // namespace

Handlers::Handlers(Database* database, Application* application)
    : database_(database),
      application_(application),
      user_id_(database->user_id()),
      own_metrics_(application == nullptr ? std::make_unique<Metrics>() : nullptr),
      metrics_(application == nullptr ? own_metrics_.get() : application->metrics()),
      object_loader_(application, metrics_) {}

Handlers::~Handlers() = default;

bool Handlers::Call(calls::Handler handler, const std::string& request,
                    std::string* serialized_response, Changes* changes, bool pblite) {
  if (!calls::Handler_IsValid(handler)) return false;
  const std::string& name = calls::Handler_Name(handler);
  const Server* const server = FindServer(handler);
  if (server == nullptr) {
    LOG(ERROR) << "Handler not implemented: " << name;
    return false;
  }
  CHECK(serialized_response);
  CHECK(serialized_response->empty());

  const Outcome outcome = (*server)(this, request, serialized_response, changes, pblite);
  if (outcome == Outcome::kBadRequest) {
    // Not the text: it may hold a secret path or an invite code.
    LOG(ERROR) << "Could not parse " << name << " handler request: " << request.size() << " bytes";
  } else if (outcome == Outcome::kBadResponse) {
    LOG(ERROR) << "Could not write " << name << " handler response";
    serialized_response->clear();
  }
  return outcome == Outcome::kDone;
}

}  // namespace syncer
