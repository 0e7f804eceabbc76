/*
 * Declares the HTTP client through which the program calls the service and downloads payloads and
 * files. Each public call blocks its thread for one exchange, and calls may run on several threads
 * at once. The private methods form a chain from Serialize through Execute and ExecuteRequest to
 * DoFetch, with the downloads entering further down. The mutex, the accepting flag and the set of
 * running requests let one thread stop the exchanges of the others.
 */
#ifndef DESKTOP_WIN_APPLICATION_WINDOWS_API_H_
#define DESKTOP_WIN_APPLICATION_WINDOWS_API_H_

#include <memory>
#include <set>
#include <string>

#include "syncer/app/service/api.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

// A forward declaration is enough, as the class holds these objects only through shared pointers.
class HttpRequest;

// The client of the service: one HTTP exchange for each call, authorised with the session token.
// DeviceVersion::Init must have run before the first request.
class WindowsAPI : public API {
 public:
  // Paths are appended with a leading slash, so both base URLs are to be given without one at the
  // end. The token is built into constant headers, so a new token needs a new client.
  WindowsAPI(Delegate* delegate, const std::string& base_url, const std::string& oauth_token,
             const std::string& cdn_base_url, const std::string& user_agent);

  // The hosts that may receive the token with a bulk download: at first, that of base_url. To be
  // set before the first request. Copies take them along.
  void set_trusted_hosts(const std::set<std::string>& hosts) { trusted_hosts_ = hosts; }

  // The whole URL of a bulk payload: the service may leave out the scheme.
  static std::string BulkPayloadUrl(const std::string& url);

  // Whether a bulk download of the whole URL carries the token.
  bool IsTrusted(const std::string& url) const;

  // The caller owns the copy, which has the same token and hosts but shares no running requests
  // with this client.
  std::unique_ptr<API> Copy() const override;
  // Cancels the exchanges under way and makes later ones fail at once, until
  // ResumeAcceptingRequests is called. May be called from another thread while requests run.
  void StopAcceptingRequests() override;
  void ResumeAcceptingRequests() override;

  // As with the other calls, false covers a refused request, a failed exchange and an answer that
  // cannot be parsed. The response is to be used only after true.
  bool Partial(const proto::api::PartialRequest& request,
               proto::api::SyncerResponse* response) override;
  bool ZeroPartial(const proto::api::PartialRequest& request,
                   proto::api::SyncerResponse* response) override;
  bool ChecksumFilter(const proto::api::ChecksumRequest& request,
                      proto::api::SyncerResponse* response) override;
  bool Checksum(const proto::api::ChecksumRequest& request,
                proto::api::SyncerResponse* response) override;
  // The one call that reports the HTTP status. status_code may be null.
  bool SavePayloads(const proto::api::SavePayloadsRequest& request,
                    proto::api::SyncerResponse* response, int* status_code) override;
  bool Backlog(const proto::api::BacklogRequest& request,
               proto::api::SyncerResponse* response) override;
  bool RecordMetrics(const proto::api::RecordMetricsRequest& request,
                     proto::api::GenericResponse* response) override;
  bool GetParcels(const proto::api::GetParcelsRequest& request,
                  proto::api::SyncerResponse* response) override;
  bool GetObject(const proto::api::ObjectRequest& request,
                 proto::api::ObjectResponse* response) override;
  bool LoadObject(const proto::api::ObjectRequest& request,
                  proto::api::ObjectResponse* response) override;
  bool RequestAccess(const proto::api::AccessRequest& request,
                     proto::api::GenericResponse* response) override;
  bool UpdateThreadInsights(const proto::api::UpdateThreadInsightsRequest& request,
                            proto::api::GenericResponse* response) override;
  bool GetThreadInsights(const proto::api::GetThreadInsightsRequest& request,
                         proto::api::GetThreadInsightsResponse* response) override;
  // Accepts a URL with or without its scheme. The token goes along only if IsTrusted agrees;
  // otherwise the download is made without it.
  bool DownloadBulkPayload(const std::string& url, Payload* payload) override;
  bool RestoreVersion(const proto::api::RestoreVersionRequest& request,
                      proto::api::SyncerResponse* response) override;
  bool RestoreVersionFromHash(const proto::api::RestoreVersionFromHashRequest& request,
                              proto::api::SyncerResponse* response) override;
  bool LoadDocumentVersion(const proto::api::LoadDocumentVersionRequest& request,
                           proto::api::LoadDocumentVersionResponse* response) override;
  bool LoadDocumentVersionHistory(
      const proto::api::LoadDocumentVersionHistoryRequest& request,
      proto::api::LoadDocumentVersionHistoryResponse* response) override;
  bool Search(const proto::api::SearchRequest& request,
              proto::api::SearchResponse* response) override;
  bool MoveFolder(const proto::api::MoveFolderRequest& request,
                  proto::api::SyncerResponse* response) override;
  bool RefetchFormulaImports(const proto::api::RefetchFormulaImportsRequest& request,
                             proto::api::RefetchFormulaImportsResponse* response) override;
  bool Account(const proto::api::AccountRequest& request,
               proto::api::AccountResponse* response) override;
  bool Invite(const proto::api::InviteRequest& request,
              proto::api::InviteResponse* response) override;
  bool ImportServiceAddressBook(const proto::api::ImportServiceAddressBookRequest& request,
                                proto::api::ImportAddressBookResponse* response) override;
  bool AddContacts(const proto::api::AddContactsRequest& request,
                   proto::api::AddContactsResponse* response) override;
  bool RecoverThread(const proto::api::RecoverThreadRequest& request,
                     proto::api::RecoverThreadResponse* response) override;
  // Fetches the file without the token. It never replaces a file: if path exists, the result is
  // false and the old content stays.
  bool CdnDownloadHashToPath(const std::string& hash, const std::string& path) override;
  bool WipeoutThread(const proto::api::WipeoutThreadRequest& request,
                     proto::api::SyncerResponse* response) override;
  bool RecordSearchFeedback(const proto::api::RecordSearchFeedbackRequest& request,
                            proto::api::SyncerResponse* response) override;
  bool GetSearchFeedback(const proto::api::GetSearchFeedbackRequest& request,
                         proto::api::GetSearchFeedbackResponse* response) override;
  bool ElementLeaveFeedback(const proto::api::ElementLeaveFeedbackRequest& request,
                            proto::api::SyncerResponse* response) override;
  bool UpdateSpreadsheetLink(const proto::api::UpdateSpreadsheetLinkRequest& request,
                             proto::api::UpdateSpreadsheetLinkResponse* response) override;
  bool ConvertFolderToWorkgroup(const proto::api::ConvertFolderToWorkgroupRequest& request,
                                proto::api::SyncerResponse* response) override;
  bool ResolveInviteLink(const proto::api::ResolveInviteLinkRequest& request,
                         proto::api::ResolveInviteLinkResponse* response) override;

 private:
  // The request with this client's device version in place of its own.
  template <typename Request>
  static std::string Serialize(const Request& request);

  // Sends a serialised request to the named call, always with the token. The defaults suit calls
  // that want neither compression nor the status.
  bool Execute(const std::string& call, const std::string& request_data,
               google::protobuf::MessageLite* response, bool compress = false,
               int* status_code = nullptr);
  // Takes the whole URL and the headers, and compares the latter with plain_headers_ to learn
  // whether the token was sent. Any new set of headers without the token has to be taken into
  // account there.
  bool ExecuteRequest(const std::string& method, const std::string& url, const std::string& headers,
                      const std::string& request_data, google::protobuf::MessageLite* response,
                      int* status_code);
  // Yields the raw answer and neither parses it nor signs out. Every exchange passes through here,
  // which is what makes StopAcceptingRequests reach them all.
  bool DoFetch(const std::string& method, const std::string& url, const std::string& headers,
               const std::string& request_data, std::string* response_data, int* status_code);

  // The next two are built from the one before, so these three must stay in this order. Each is a
  // block of complete lines, ending in a line break, so that another can be appended.
  const std::string plain_headers_;
  const std::string authorised_headers_;
  const std::string compressed_headers_;
  const std::string user_agent_;
  // Read without a lock while requests run, which is why it may change only before the first one.
  std::set<std::string> trusted_hosts_;

  // Guards what follows.
  Mutex mutex_;
  // Read and changed under the lock together with requests_, so that no request slips in between a
  // stop and its cancelling.
  bool accepting_ = true;
  // Holds a request only while its exchange runs. Ownership is shared with the thread in DoFetch,
  // so either side may let go first.
  std::set<std::shared_ptr<HttpRequest>> requests_;
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_WINDOWS_API_H_
