#ifndef SYNCER_APP_HANDLERS_HANDLERS_H_
#define SYNCER_APP_HANDLERS_HANDLERS_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "handlers.pb.h"
#include "syncer/app/loading/object_loader.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

namespace calls = proto::handlers;

class Application;
class Changes;
class Database;
class Metrics;

// Answers all that the user interface can ask of one account. Any number of calls may run at once:
// a handler that edits begins with a LocalEdit, one that only reads with a ReplicaReader. What it
// writes is in the replica when it returns, and goes up later.
//
// A new handler is a declaration here, a row in the table of handlers.cc, and its function.
class Handlers {
 public:
  // Owns neither. Without an application, the handlers that need the engine or the service fail.
  Handlers(Database* database, Application* application);
  ~Handlers();

  // Runs the handler of that number. Request and response are PbLite text, or else binary; the
  // response must be empty, and stays so unless the result is true. The changes hold all that was
  // written, also where the call failed after that.
  bool Call(calls::Handler handler, const std::string& request, std::string* response,
            Changes* changes, bool pblite);

  // Whether a window's calls of it must run one after another, with those of all such handlers, in
  // the order in which they came. None of them waits for the service.
  static bool RunsInOrder(calls::Handler handler);

  ObjectLoader* object_loader() { return &object_loader_; }
  void StartObjectLoader() { object_loader_.Start(); }
  void StopObjectLoader() { object_loader_.Stop(); }

  // What every handler is. False means that it refused the request, or failed.
  template <typename Messages>
  using Method = bool(const typename Messages::Request& request,
                      typename Messages::Response* response, Changes* changes);

  // engine.cc: what the sync engine is asked
  Method<calls::UpdateInbox> UpdateInbox;
  Method<calls::MarkRootIdsChecksummed> MarkRootIdsChecksummed;
  Method<calls::ChecksumObject> ChecksumObject;
  Method<calls::DownloadObject> DownloadObject;
  Method<calls::RecordMetrics> RecordMetrics;
  Method<calls::LoadLogMessages> LoadLogMessages;
  Method<calls::DatabaseIsDirty> DatabaseIsDirty;
  Method<calls::RootIdIsChecksummed> RootIdIsChecksummed;
  Method<calls::LoadObject> LoadObject;

  // loads/load_data.cc
  Method<calls::LoadData> LoadData;

  // service/service_calls.cc: what only the service can do
  Method<calls::RequestAccess> RequestAccess;
  Method<calls::MoveFolder> MoveFolder;
  Method<calls::RecoverThread> RecoverThread;
  Method<calls::WipeoutThread> WipeoutThread;
  Method<calls::RecordSearchFeedback> RecordSearchFeedback;
  Method<calls::GetSearchFeedback> GetSearchFeedback;
  Method<calls::ElementLeaveFeedback> ElementLeaveFeedback;
  Method<calls::ConvertFolderToWorkgroup> ConvertFolderToWorkgroup;
  Method<calls::ResolveInviteLink> ResolveInviteLink;
  Method<calls::UpdateInsightsData> UpdateInsightsData;
  Method<calls::GetInsightsData> GetInsightsData;

  // service/service_account.cc: the account and its contacts, at the service
  Method<calls::EditProfile> EditProfile;
  Method<calls::InviteAddressBookContacts> InviteAddressBookContacts;
  Method<calls::MigrateAccountToSite> MigrateAccountToSite;
  Method<calls::CloneAccountToSite> CloneAccountToSite;
  Method<calls::ImportServiceAddressBook> ImportServiceAddressBook;
  Method<calls::AddContacts> AddContacts;

  // service/service_documents.cc: search and versions at the service
  Method<calls::RestoreDocumentVersion> RestoreDocumentVersion;
  Method<calls::FullTextSearch> FullTextSearch;
  Method<calls::RefetchFormulaImports> RefetchFormulaImports;
  Method<calls::RestoreDocumentVersionFromHash> RestoreDocumentVersionFromHash;
  Method<calls::LoadDocumentVersion> LoadDocumentVersion;
  Method<calls::LoadDocumentVersionHistory> LoadDocumentVersionHistory;
  Method<calls::UpdateSpreadsheetLink> UpdateSpreadsheetLink;

  // chat/messages.cc
  Method<calls::SendMessage> SendMessage;
  Method<calls::ToggleMessageLike> ToggleMessageLike;
  Method<calls::DeleteMessage> DeleteMessage;
  Method<calls::UpdateMessage> UpdateMessage;

  // chat/start_thread.cc
  Method<calls::StartThread> StartThread;

  // chat/threads.cc
  Method<calls::UpdateThread> UpdateThread;
  Method<calls::DeleteThread> DeleteThread;

  // chat/thread_members.cc
  Method<calls::UpdateThreadMembers> UpdateThreadMembers;

  // chat/messaging_presence.cc
  Method<calls::GetMessagingPresence> GetMessagingPresence;
  Method<calls::GetMessagingUsers> GetMessagingUsers;

  // chat/read_state.cc: what was read, observed and seen
  Method<calls::ThreadMarkAsRead> ThreadMarkAsRead;
  Method<calls::MarkAllThreadsRead> MarkAllThreadsRead;
  Method<calls::MarkThreadsAsObserved> MarkThreadsAsObserved;
  Method<calls::HideThreadSharePromo> HideThreadSharePromo;
  Method<calls::MarkSignalsAsSeen> MarkSignalsAsSeen;
  Method<calls::SetSignalsRead> SetSignalsRead;

  // folders/folders.cc: making and removing them
  Method<calls::CreateChildFolder> CreateChildFolder;
  Method<calls::CreateSharedFolder> CreateSharedFolder;
  Method<calls::CreateCollection> CreateCollection;
  Method<calls::FolderDeleteAndArchive> FolderDeleteAndArchive;
  Method<calls::DeleteFolder> DeleteFolder;

  // folders/folder_edits.cc
  Method<calls::UpdateFolder> UpdateFolder;
  Method<calls::MoveFolderObject> MoveFolderObject;
  Method<calls::UpdateFolderObject> UpdateFolderObject;
  Method<calls::SetFolderWorkgroup> SetFolderWorkgroup;
  Method<calls::DeleteFolderObject> DeleteFolderObject;

  // folders/folder_members.cc
  Method<calls::UpdateFolderMembers> UpdateFolderMembers;

  // folders/folder_queries.cc
  Method<calls::GetMoveTargetFolders> GetMoveTargetFolders;
  Method<calls::FolderContainedThreadCount> FolderContainedThreadCount;
  Method<calls::GetFolderIdsByRootFolderId> GetFolderIdsByRootFolderId;

  // folders/pins.cc
  Method<calls::Pin> Pin;
  Method<calls::SidebarPin> SidebarPin;

  // folders/links.cc: following a link to a thread or a folder
  Method<calls::ResolveSecretPath> ResolveSecretPath;
  Method<calls::IsSafeToOpen> IsSafeToOpen;
  Method<calls::JoinThread> JoinThread;
  Method<calls::JoinFolder> JoinFolder;
  Method<calls::RecordObjectVisit> RecordObjectVisit;
  Method<calls::ResolveChatSlug> ResolveChatSlug;
  Method<calls::ResolveFolderSlug> ResolveFolderSlug;

  // people/workgroups.cc
  Method<calls::UpdateWorkgroupMembers> UpdateWorkgroupMembers;
  Method<calls::CreateWorkgroup> CreateWorkgroup;
  Method<calls::UpdateWorkgroup> UpdateWorkgroup;
  Method<calls::MarkWorkgroupsAsObserved> MarkWorkgroupsAsObserved;
  Method<calls::PurgeWorkgroup> PurgeWorkgroup;

  // people/companies.cc
  Method<calls::GetCompanyMemberIdsByUserIds> GetCompanyMemberIdsByUserIds;
  Method<calls::UpdateCompanyMembers> UpdateCompanyMembers;
  Method<calls::UpdateCompany> UpdateCompany;

  // people/users.cc
  Method<calls::UpdateUser> UpdateUser;
  Method<calls::UpdateUserLimited> UpdateUserLimited;

  // people/contacts.cc
  Method<calls::SaveDeviceContacts> SaveDeviceContacts;
  Method<calls::AddressBookContactGet> AddressBookContactGet;
  Method<calls::ContactGet> ContactGet;
  Method<calls::RemoveContact> RemoveContact;
  Method<calls::GetHovercardInfo> GetHovercardInfo;

  // people/access_requests.cc
  Method<calls::RespondToAccessRequests> RespondToAccessRequests;

  // documents/documents.cc
  Method<calls::CreateDocument> CreateDocument;
  Method<calls::UpdateDocument> UpdateDocument;
  Method<calls::DeleteDocument> DeleteDocument;
  Method<calls::ToggleSectionCheckedState> ToggleSectionCheckedState;

  // documents/editor.cc
  Method<calls::UpdateFromEditor> UpdateFromEditor;
  Method<calls::GetEditorDiagnosticReport> GetEditorDiagnosticReport;
  Method<calls::RecordEditorLoad> RecordEditorLoad;
  Method<calls::SaveLocalDocumentSnapshot> SaveLocalDocumentSnapshot;
  Method<calls::GetLocalDocumentSnapshots> GetLocalDocumentSnapshots;

  // documents/elements.cc
  Method<calls::GetElementFrame> GetElementFrame;
  Method<calls::GetElementResourceFilePath> GetElementResourceFilePath;
  Method<calls::DebugElementConfig> DebugElementConfig;

  // people/tasks.cc
  Method<calls::UpdateTasks> UpdateTasks;

  // lookups.cc
  Method<calls::GetThreadIdForDocId> GetThreadIdForDocId;
  Method<calls::SearchAutocomplete> SearchAutocomplete;
  Method<calls::GetThreadIdsWithTablesFromList> GetThreadIdsWithTablesFromList;
  Method<calls::GetDocPhrases> GetDocPhrases;

 private:
  // The user's last plain message in a thread, and the newest confirmed one at that time.
  struct RecentSend {
    int64_t newest_permanent_message_usec = 0;
    int64_t sent_usec = 0;
  };

  Database* const database_;
  Application* const application_;
  const std::string user_id_;
  const std::unique_ptr<Metrics> own_metrics_;  // only without an application
  Metrics* const metrics_;
  ObjectLoader object_loader_;

  // Guards what follows. It comes after the store's lock.
  Mutex mutex_;
  std::string messaging_thread_id_;  // where the user was last reported to type, and when
  int64_t messaging_usec_ = 0;
  std::map<std::string, RecentSend> recent_sends_;  // by thread
  std::string element_version_;                     // set by the first frame
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_HANDLERS_H_
