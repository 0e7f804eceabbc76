#ifndef SYNCER_APP_SERVICE_API_H_
#define SYNCER_APP_SERVICE_API_H_

#include <memory>
#include <string>

#include "api.pb.h"

namespace syncer {

class Delegate;

// The engine's one way to the service.
//
// Each endpoint blocks its caller until the exchange has ended, failed or been cancelled, and any
// number of threads may call at once. It returns true only where the service answered with status
// 200 and the response holds the whole answer; after false the response means nothing. A request is
// sent again only where a kept connection turns out to be closed. A refused session token is told
// to the delegate, on the calling thread.
class API {
 public:
  // The delegate isn't owned, and is never null.
  API(Delegate* delegate, const std::string& base_url, const std::string& oauth_token,
      const std::string& cdn_base_url);
  virtual ~API() = default;
  API(const API&) = delete;
  API& operator=(const API&) = delete;

  // A client with the same settings and calls of its own, which accepts requests.
  virtual std::unique_ptr<API> Copy() const = 0;

  // Makes every call in flight on this object return false, and later ones too, until
  // ResumeAcceptingRequests.
  virtual void StopAcceptingRequests() = 0;
  virtual void ResumeAcceptingRequests() = 0;

  virtual bool Partial(const proto::api::PartialRequest& request,
                       proto::api::SyncerResponse* response) = 0;
  virtual bool ZeroPartial(const proto::api::PartialRequest& request,
                           proto::api::SyncerResponse* response) = 0;
  virtual bool ChecksumFilter(const proto::api::ChecksumRequest& request,
                              proto::api::SyncerResponse* response) = 0;
  virtual bool Checksum(const proto::api::ChecksumRequest& request,
                        proto::api::SyncerResponse* response) = 0;
  // Where status_code isn't null it receives the answer's HTTP status, or 0 where none came. A
  // refused call leaves it alone.
  virtual bool SavePayloads(const proto::api::SavePayloadsRequest& request,
                            proto::api::SyncerResponse* response, int* status_code) = 0;
  virtual bool Backlog(const proto::api::BacklogRequest& request,
                       proto::api::SyncerResponse* response) = 0;
  virtual bool RecordMetrics(const proto::api::RecordMetricsRequest& request,
                             proto::api::GenericResponse* response) = 0;
  virtual bool GetParcels(const proto::api::GetParcelsRequest& request,
                          proto::api::SyncerResponse* response) = 0;
  virtual bool GetObject(const proto::api::ObjectRequest& request,
                         proto::api::ObjectResponse* response) = 0;
  virtual bool LoadObject(const proto::api::ObjectRequest& request,
                          proto::api::ObjectResponse* response) = 0;
  virtual bool RequestAccess(const proto::api::AccessRequest& request,
                             proto::api::GenericResponse* response) = 0;
  virtual bool UpdateThreadInsights(const proto::api::UpdateThreadInsightsRequest& request,
                                    proto::api::GenericResponse* response) = 0;
  virtual bool GetThreadInsights(const proto::api::GetThreadInsightsRequest& request,
                                 proto::api::GetThreadInsightsResponse* response) = 0;
  virtual bool DownloadBulkPayload(const std::string& url, Payload* payload) = 0;
  virtual bool RestoreVersion(const proto::api::RestoreVersionRequest& request,
                              proto::api::SyncerResponse* response) = 0;
  virtual bool RestoreVersionFromHash(const proto::api::RestoreVersionFromHashRequest& request,
                                      proto::api::SyncerResponse* response) = 0;
  virtual bool LoadDocumentVersion(const proto::api::LoadDocumentVersionRequest& request,
                                   proto::api::LoadDocumentVersionResponse* response) = 0;
  virtual bool LoadDocumentVersionHistory(
      const proto::api::LoadDocumentVersionHistoryRequest& request,
      proto::api::LoadDocumentVersionHistoryResponse* response) = 0;
  virtual bool Search(const proto::api::SearchRequest& request,
                      proto::api::SearchResponse* response) = 0;
  virtual bool MoveFolder(const proto::api::MoveFolderRequest& request,
                          proto::api::SyncerResponse* response) = 0;
  virtual bool RefetchFormulaImports(const proto::api::RefetchFormulaImportsRequest& request,
                                     proto::api::RefetchFormulaImportsResponse* response) = 0;
  virtual bool Account(const proto::api::AccountRequest& request,
                       proto::api::AccountResponse* response) = 0;
  virtual bool Invite(const proto::api::InviteRequest& request,
                      proto::api::InviteResponse* response) = 0;
  virtual bool ImportServiceAddressBook(const proto::api::ImportServiceAddressBookRequest& request,
                                        proto::api::ImportAddressBookResponse* response) = 0;
  virtual bool AddContacts(const proto::api::AddContactsRequest& request,
                           proto::api::AddContactsResponse* response) = 0;
  virtual bool RecoverThread(const proto::api::RecoverThreadRequest& request,
                             proto::api::RecoverThreadResponse* response) = 0;
  // Fetches a file by its content hash. True only where the whole file stands at path.
  virtual bool CdnDownloadHashToPath(const std::string& hash, const std::string& path) = 0;
  virtual bool WipeoutThread(const proto::api::WipeoutThreadRequest& request,
                             proto::api::SyncerResponse* response) = 0;
  virtual bool RecordSearchFeedback(const proto::api::RecordSearchFeedbackRequest& request,
                                    proto::api::SyncerResponse* response) = 0;
  virtual bool GetSearchFeedback(const proto::api::GetSearchFeedbackRequest& request,
                                 proto::api::GetSearchFeedbackResponse* response) = 0;
  virtual bool ElementLeaveFeedback(const proto::api::ElementLeaveFeedbackRequest& request,
                                    proto::api::SyncerResponse* response) = 0;
  virtual bool UpdateSpreadsheetLink(const proto::api::UpdateSpreadsheetLinkRequest& request,
                                     proto::api::UpdateSpreadsheetLinkResponse* response) = 0;
  virtual bool ConvertFolderToWorkgroup(const proto::api::ConvertFolderToWorkgroupRequest& request,
                                        proto::api::SyncerResponse* response) = 0;
  virtual bool ResolveInviteLink(const proto::api::ResolveInviteLinkRequest& request,
                                 proto::api::ResolveInviteLinkResponse* response) = 0;

  // Why the service refused the session token, by the text of its answer; VALID_TOKEN where it
  // didn't.
  static proto::api::SignOutReason_Code GetSignOutReason(const std::string& data);

 protected:
  Delegate* const delegate_;
  const std::string base_url_;
  const std::string oauth_token_;
  const std::string cdn_base_url_;
};

}  // namespace syncer

#endif  // SYNCER_APP_SERVICE_API_H_
