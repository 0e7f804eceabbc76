// The dispatcher: from a handler's number and its request as text to its response as text.

#include "syncer/app/handlers/handlers.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"

namespace syncer {
namespace {

// How a call ended. Call turns everything but kDone into false. kFailed means that the handler
// itself said no, as JoinThread does without the permit; it is an ordinary result and is not
// logged here, while the two kBad outcomes are.
enum class Outcome { kDone, kBadRequest, kFailed, kBadResponse };

using Server =
    std::function<Outcome(Handlers* handlers, const std::string& serialized_request,
                          std::string* serialized_response, Changes* changes, bool pblite)>;

// Decodes, runs and encodes.
template <typename Request, typename Response>
Server Serve(bool (Handlers::*method)(const Request&, Response*, Changes*)) {
  // Handler methods differ in their request and response types, and this wrapper hides both behind
  // one signature, so that they fit in one table. The types are deduced from the method pointer:
  // for Pin they are calls::Pin::Request and calls::Pin::Response. Only that pointer is captured.
  // The Handlers object comes with each call, so the table can be shared by any number of them.
  return [method](Handlers* handlers, const std::string& serialized_request,
                  std::string* serialized_response, Changes* changes, bool pblite) {
    Request request;
    // The two formats differ in strictness. ParseFromString fails when a required field is
    // missing, but the partial parse for pblite, as its name says, lets such a message through. A
    // handler should therefore not count on a required field being set.
    const bool parsed = pblite ? request.ParsePartialFromPbLiteString(serialized_request)
                               : request.ParseFromString(serialized_request);
    // Returns before the method runs and before the changes object is touched, so a request that
    // cannot be read has no effect.
    if (!parsed) return Outcome::kBadRequest;
    // The user interface gets the new state of all that changed along with the answer.
    changes->set_cache_policy(Changes::CachePolicy::kAll);
    // Made anew for each call and written out only after success. Whatever a method has filled in
    // before it returns false is dropped with it, so methods may write into the response before
    // they know how they will end.
    Response response;
    // On false the response text stays as it came in. The changes object belongs to the caller and
    // is not reset here, so a method that refuses should do so before it edits.
    if (!(handlers->*method)(request, &response, changes)) return Outcome::kFailed;
    // Both formats are written in their partial form, so a response that lacks a required field is
    // still sent. A handler that leaves one unset gets no error from here.
    const bool written = pblite ? response.SerializePartialToPbLiteString(serialized_response)
                                : response.SerializePartialToString(serialized_response);
    return written ? Outcome::kDone : Outcome::kBadResponse;
  };
}

// A handler that makes a LocalEdit is kInOrder: what is stored last wins, so a window's edits must
// not overtake each other. It holds up that window's typing, and so must never wait for the
// service.
enum Turn { kInOrder, kAnyOrder };

// One line of the table. The rows are filled by position, so the order of these fields must match
// the braces below.
struct Row {
  calls::Handler handler;
  // Read by RunsInOrder alone. Call runs a handler whatever its turn, so keeping the order is up
  // to whoever asks RunsInOrder first.
  Turn turn;
  Server server;
};

// Null for the few numbers that have messages, but no handler in this client.
const Row* FindRow(calls::Handler handler) {
  // Built on the first lookup, which C++ makes safe when several threads arrive together. The
  // vector is allocated and never deleted, so no destructor pulls it away from calls still running
  // at exit. It is const and cannot grow, so pointers to its rows stay valid for the life of the
  // process. A new handler needs a row here: without one Call logs an error and returns false, and
  // RunsInOrder also says false.
  static const auto& rows = *new std::vector<Row>{
      // engine.cc
      {calls::UPDATE_INBOX, kAnyOrder, Serve(&Handlers::UpdateInbox)},
      {calls::MARK_ROOT_IDS_CHECKSUMMED, kAnyOrder, Serve(&Handlers::MarkRootIdsChecksummed)},
      {calls::CHECKSUM_OBJECT, kAnyOrder, Serve(&Handlers::ChecksumObject)},
      {calls::DOWNLOAD_OBJECT, kAnyOrder, Serve(&Handlers::DownloadObject)},
      {calls::RECORD_METRICS, kAnyOrder, Serve(&Handlers::RecordMetrics)},
      {calls::LOAD_LOG_MESSAGES, kAnyOrder, Serve(&Handlers::LoadLogMessages)},
      {calls::DATABASE_IS_DIRTY, kAnyOrder, Serve(&Handlers::DatabaseIsDirty)},
      {calls::ROOT_ID_IS_CHECKSUMMED, kAnyOrder, Serve(&Handlers::RootIdIsChecksummed)},
      {calls::LOAD_OBJECT, kAnyOrder, Serve(&Handlers::LoadObject)},

      // loads/load_data.cc
      {calls::LOAD_DATA, kAnyOrder, Serve(&Handlers::LoadData)},

      // service/service_calls.cc
      {calls::REQUEST_ACCESS, kAnyOrder, Serve(&Handlers::RequestAccess)},
      {calls::MOVE_FOLDER, kAnyOrder, Serve(&Handlers::MoveFolder)},
      {calls::RECOVER_THREAD, kAnyOrder, Serve(&Handlers::RecoverThread)},
      {calls::WIPEOUT_THREAD, kAnyOrder, Serve(&Handlers::WipeoutThread)},
      {calls::RECORD_SEARCH_FEEDBACK, kAnyOrder, Serve(&Handlers::RecordSearchFeedback)},
      {calls::GET_SEARCH_FEEDBACK, kAnyOrder, Serve(&Handlers::GetSearchFeedback)},
      {calls::ELEMENT_LEAVE_FEEDBACK, kAnyOrder, Serve(&Handlers::ElementLeaveFeedback)},
      {calls::CONVERT_FOLDER_TO_WORKGROUP, kAnyOrder, Serve(&Handlers::ConvertFolderToWorkgroup)},
      {calls::RESOLVE_INVITE_LINK, kAnyOrder, Serve(&Handlers::ResolveInviteLink)},
      {calls::UPDATE_INSIGHTS_DATA, kAnyOrder, Serve(&Handlers::UpdateInsightsData)},
      {calls::GET_INSIGHTS_DATA, kAnyOrder, Serve(&Handlers::GetInsightsData)},

      // service/service_account.cc
      {calls::EDIT_PROFILE, kAnyOrder, Serve(&Handlers::EditProfile)},
      {calls::INVITE_ADDRESS_BOOK_CONTACTS, kAnyOrder, Serve(&Handlers::InviteAddressBookContacts)},
      {calls::MIGRATE_ACCOUNT_TO_SITE, kAnyOrder, Serve(&Handlers::MigrateAccountToSite)},
      {calls::CLONE_ACCOUNT_TO_SITE, kAnyOrder, Serve(&Handlers::CloneAccountToSite)},
      {calls::IMPORT_SERVICE_ADDRESS_BOOK, kAnyOrder, Serve(&Handlers::ImportServiceAddressBook)},
      {calls::ADD_CONTACTS, kAnyOrder, Serve(&Handlers::AddContacts)},

      // service/service_documents.cc
      {calls::RESTORE_DOCUMENT_VERSION, kAnyOrder, Serve(&Handlers::RestoreDocumentVersion)},
      {calls::FULL_TEXT_SEARCH, kAnyOrder, Serve(&Handlers::FullTextSearch)},
      {calls::REFETCH_FORMULA_IMPORTS, kAnyOrder, Serve(&Handlers::RefetchFormulaImports)},
      {calls::RESTORE_DOCUMENT_VERSION_FROM_HASH, kAnyOrder,
       Serve(&Handlers::RestoreDocumentVersionFromHash)},
      {calls::LOAD_DOCUMENT_VERSION, kAnyOrder, Serve(&Handlers::LoadDocumentVersion)},
      {calls::LOAD_DOCUMENT_VERSION_HISTORY, kAnyOrder,
       Serve(&Handlers::LoadDocumentVersionHistory)},
      {calls::UPDATE_SPREADSHEET_LINK, kAnyOrder, Serve(&Handlers::UpdateSpreadsheetLink)},

      // chat/messages.cc
      {calls::SEND_MESSAGE, kInOrder, Serve(&Handlers::SendMessage)},
      {calls::TOGGLE_MESSAGE_LIKE, kInOrder, Serve(&Handlers::ToggleMessageLike)},
      {calls::DELETE_MESSAGE, kInOrder, Serve(&Handlers::DeleteMessage)},
      {calls::UPDATE_MESSAGE, kInOrder, Serve(&Handlers::UpdateMessage)},

      // chat/start_thread.cc
      {calls::START_THREAD, kInOrder, Serve(&Handlers::StartThread)},

      // chat/threads.cc
      {calls::UPDATE_THREAD, kInOrder, Serve(&Handlers::UpdateThread)},
      {calls::DELETE_THREAD, kInOrder, Serve(&Handlers::DeleteThread)},

      // chat/thread_members.cc
      {calls::UPDATE_THREAD_MEMBERS, kInOrder, Serve(&Handlers::UpdateThreadMembers)},

      // chat/messaging_presence.cc
      {calls::GET_MESSAGING_PRESENCE, kAnyOrder, Serve(&Handlers::GetMessagingPresence)},
      {calls::GET_MESSAGING_USERS, kAnyOrder, Serve(&Handlers::GetMessagingUsers)},

      // chat/read_state.cc
      {calls::THREAD_MARK_AS_READ, kInOrder, Serve(&Handlers::ThreadMarkAsRead)},
      {calls::MARK_ALL_THREADS_READ, kInOrder, Serve(&Handlers::MarkAllThreadsRead)},
      {calls::MARK_THREADS_AS_OBSERVED, kInOrder, Serve(&Handlers::MarkThreadsAsObserved)},
      {calls::HIDE_THREAD_SHARE_PROMO, kInOrder, Serve(&Handlers::HideThreadSharePromo)},
      {calls::MARK_SIGNALS_AS_SEEN, kInOrder, Serve(&Handlers::MarkSignalsAsSeen)},
      {calls::SET_SIGNALS_READ, kInOrder, Serve(&Handlers::SetSignalsRead)},

      // folders/folders.cc
      {calls::CREATE_CHILD_FOLDER, kInOrder, Serve(&Handlers::CreateChildFolder)},
      {calls::CREATE_SHARED_FOLDER, kInOrder, Serve(&Handlers::CreateSharedFolder)},
      {calls::CREATE_COLLECTION, kInOrder, Serve(&Handlers::CreateCollection)},
      {calls::FOLDER_DELETE_AND_ARCHIVE, kInOrder, Serve(&Handlers::FolderDeleteAndArchive)},
      {calls::DELETE_FOLDER, kInOrder, Serve(&Handlers::DeleteFolder)},

      // folders/folder_edits.cc
      {calls::UPDATE_FOLDER, kInOrder, Serve(&Handlers::UpdateFolder)},
      {calls::MOVE_FOLDER_OBJECT, kInOrder, Serve(&Handlers::MoveFolderObject)},
      {calls::UPDATE_FOLDER_OBJECT, kInOrder, Serve(&Handlers::UpdateFolderObject)},
      {calls::SET_FOLDER_WORKGROUP, kInOrder, Serve(&Handlers::SetFolderWorkgroup)},
      {calls::DELETE_FOLDER_OBJECT, kInOrder, Serve(&Handlers::DeleteFolderObject)},

      // folders/folder_members.cc
      {calls::UPDATE_FOLDER_MEMBERS, kInOrder, Serve(&Handlers::UpdateFolderMembers)},

      // folders/folder_queries.cc
      {calls::GET_MOVE_TARGET_FOLDERS, kAnyOrder, Serve(&Handlers::GetMoveTargetFolders)},
      {calls::FOLDER_CONTAINED_THREAD_COUNT, kAnyOrder,
       Serve(&Handlers::FolderContainedThreadCount)},
      {calls::GET_FOLDER_IDS_BY_ROOT_FOLDER_ID, kAnyOrder,
       Serve(&Handlers::GetFolderIdsByRootFolderId)},

      // folders/pins.cc
      {calls::PIN, kInOrder, Serve(&Handlers::Pin)},
      {calls::SIDEBAR_PIN, kInOrder, Serve(&Handlers::SidebarPin)},

      // folders/links.cc
      {calls::RESOLVE_SECRET_PATH, kAnyOrder, Serve(&Handlers::ResolveSecretPath)},
      {calls::IS_SAFE_TO_OPEN, kAnyOrder, Serve(&Handlers::IsSafeToOpen)},
      {calls::JOIN_THREAD, kInOrder, Serve(&Handlers::JoinThread)},
      {calls::JOIN_FOLDER, kInOrder, Serve(&Handlers::JoinFolder)},
      {calls::RECORD_OBJECT_VISIT, kInOrder, Serve(&Handlers::RecordObjectVisit)},
      {calls::RESOLVE_CHAT_SLUG, kAnyOrder, Serve(&Handlers::ResolveChatSlug)},
      {calls::RESOLVE_FOLDER_SLUG, kAnyOrder, Serve(&Handlers::ResolveFolderSlug)},

      // people/workgroups.cc
      {calls::UPDATE_WORKGROUP_MEMBERS, kInOrder, Serve(&Handlers::UpdateWorkgroupMembers)},
      {calls::CREATE_WORKGROUP, kInOrder, Serve(&Handlers::CreateWorkgroup)},
      {calls::UPDATE_WORKGROUP, kInOrder, Serve(&Handlers::UpdateWorkgroup)},
      {calls::MARK_WORKGROUPS_AS_OBSERVED, kInOrder, Serve(&Handlers::MarkWorkgroupsAsObserved)},
      {calls::PURGE_WORKGROUP, kInOrder, Serve(&Handlers::PurgeWorkgroup)},

      // people/companies.cc
      {calls::GET_COMPANY_MEMBER_IDS_BY_USER_IDS, kAnyOrder,
       Serve(&Handlers::GetCompanyMemberIdsByUserIds)},
      {calls::UPDATE_COMPANY_MEMBERS, kInOrder, Serve(&Handlers::UpdateCompanyMembers)},
      {calls::UPDATE_COMPANY, kInOrder, Serve(&Handlers::UpdateCompany)},

      // people/users.cc
      {calls::UPDATE_USER, kInOrder, Serve(&Handlers::UpdateUser)},
      {calls::UPDATE_USER_LIMITED, kInOrder, Serve(&Handlers::UpdateUserLimited)},

      // people/contacts.cc
      {calls::SAVE_DEVICE_CONTACTS, kAnyOrder, Serve(&Handlers::SaveDeviceContacts)},
      {calls::ADDRESS_BOOK_CONTACT_GET, kAnyOrder, Serve(&Handlers::AddressBookContactGet)},
      {calls::CONTACT_GET, kAnyOrder, Serve(&Handlers::ContactGet)},
      {calls::REMOVE_CONTACT, kInOrder, Serve(&Handlers::RemoveContact)},
      {calls::GET_HOVERCARD_INFO, kAnyOrder, Serve(&Handlers::GetHovercardInfo)},

      // people/access_requests.cc
      {calls::RESPOND_TO_ACCESS_REQUESTS, kInOrder, Serve(&Handlers::RespondToAccessRequests)},

      // documents/documents.cc
      {calls::CREATE_DOCUMENT, kInOrder, Serve(&Handlers::CreateDocument)},
      {calls::UPDATE_DOCUMENT, kInOrder, Serve(&Handlers::UpdateDocument)},
      {calls::DELETE_DOCUMENT, kInOrder, Serve(&Handlers::DeleteDocument)},
      {calls::TOGGLE_SECTION_CHECKED_STATE, kInOrder, Serve(&Handlers::ToggleSectionCheckedState)},

      // documents/editor.cc
      {calls::UPDATE_FROM_EDITOR, kInOrder, Serve(&Handlers::UpdateFromEditor)},
      {calls::GET_EDITOR_DIAGNOSTIC_REPORT, kAnyOrder, Serve(&Handlers::GetEditorDiagnosticReport)},
      {calls::RECORD_EDITOR_LOAD, kAnyOrder, Serve(&Handlers::RecordEditorLoad)},
      {calls::SAVE_LOCAL_DOCUMENT_SNAPSHOT, kAnyOrder, Serve(&Handlers::SaveLocalDocumentSnapshot)},
      {calls::GET_LOCAL_DOCUMENT_SNAPSHOTS, kAnyOrder, Serve(&Handlers::GetLocalDocumentSnapshots)},

      // documents/elements.cc
      {calls::GET_ELEMENT_FRAME, kAnyOrder, Serve(&Handlers::GetElementFrame)},
      {calls::GET_ELEMENT_RESOURCE_FILE_PATH, kAnyOrder,
       Serve(&Handlers::GetElementResourceFilePath)},
      {calls::DEBUG_ELEMENT_CONFIG, kAnyOrder, Serve(&Handlers::DebugElementConfig)},

      // people/tasks.cc
      {calls::UPDATE_TASKS, kInOrder, Serve(&Handlers::UpdateTasks)},

      // lookups.cc
      {calls::GET_THREAD_ID_FOR_DOC_ID, kAnyOrder, Serve(&Handlers::GetThreadIdForDocId)},
      {calls::SEARCH_AUTOCOMPLETE, kAnyOrder, Serve(&Handlers::SearchAutocomplete)},
      {calls::GET_THREAD_IDS_WITH_TABLES_FROM_LIST, kAnyOrder,
       Serve(&Handlers::GetThreadIdsWithTablesFromList)},
      {calls::GET_DOC_PHRASES, kAnyOrder, Serve(&Handlers::GetDocPhrases)},
  };
  // A linear search on the handler number. The first match wins, so a second row for the same
  // number would never be reached.
  const auto found = std::ranges::find(rows, handler, &Row::handler);
  // Turns the iterator into a pointer to the row in the shared table; the caller must not delete
  // it.
  return found != rows.end() ? &*found : nullptr;
}

}  // namespace

// The application may be null, and the object then makes metrics of its own, so that metrics_
// points to something in both cases. The database must not be null, since its user id is read
// right here. Members are initialized in the order of their declaration in the class, whatever the
// order of this list: own_metrics_ has to be declared before metrics_, and metrics_ before
// object_loader_, because each is used to set up the next.
Handlers::Handlers(Database* database, Application* application)
    : database_(database),
      application_(application),
      user_id_(database->user_id()),
      own_metrics_(application == nullptr ? std::make_unique<Metrics>() : nullptr),
      metrics_(application == nullptr ? own_metrics_.get() : application->metrics()),
      object_loader_(application, metrics_) {}

// Defined here because the unique_ptr that holds the metrics needs the complete type to delete it,
// and this file includes metrics.h.
Handlers::~Handlers() = default;

// Tells, without running anything, whether a call must wait its turn among the edits of its
// window: true for PIN, false for IS_SAFE_TO_OPEN. A number without a row gives false, which does
// no harm to the order, as Call runs no handler for it.
bool Handlers::RunsInOrder(calls::Handler handler) {
  const Row* const row = FindRow(handler);
  return row != nullptr && row->turn == kInOrder;
}

// Finds the row, runs its server and reduces the outcome to a bool. Once the checks on the
// response pointer are passed, false means that the response is empty, whichever step failed. The
// flag pblite sets the format of request and response alike; they cannot be mixed.
bool Handlers::Call(calls::Handler handler, const std::string& request,
                    std::string* serialized_response, Changes* changes, bool pblite) {
  // The number may come from outside the enum's range, since a C++ enum can hold a value that it
  // does not name. Such a number has no name to log, so it is turned away first and silently.
  if (!calls::Handler_IsValid(handler)) return false;
  const std::string& name = calls::Handler_Name(handler);
  const Row* const row = FindRow(handler);
  // Here the number is valid and has a name, but no row in the table. This is logged, unlike the
  // case above, because the caller asked for a known handler that this client does not have.
  if (row == nullptr) {
    LOG(ERROR) << "Handler not implemented: " << name;
    return false;
  }
  CHECK(serialized_response);
  // Required because a refused request or a failed handler leaves the string untouched. Text left
  // from an earlier call would then look like part of an answer.
  CHECK(serialized_response->empty());

  // The row holds no object of its own, so this one is passed in for the method to run on.
  const Outcome outcome = row->server(this, request, serialized_response, changes, pblite);
  // Only the outcomes of decoding and encoding are logged. A handler that returned false falls
  // through both branches, and the caller learns of it from the result alone.
  if (outcome == Outcome::kBadRequest) {
    // Not the text: it may hold a secret path or an invite code.
    LOG(ERROR) << "Could not parse " << name << " handler request: " << request.size() << " bytes";
  } else if (outcome == Outcome::kBadResponse) {
    LOG(ERROR) << "Could not write " << name << " handler response";
    // The serializer may have written some of the text before it failed. Clearing it keeps the
    // rule that a false result comes with an empty response.
    serialized_response->clear();
  }
  return outcome == Outcome::kDone;
}

}  // namespace syncer
