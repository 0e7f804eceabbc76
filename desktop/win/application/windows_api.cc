/*
 * Sends each call of the service as an HTTP request and waits for its answer. A typed method
 * serialises its request with the device version, Execute picks the URL, headers and compression,
 * ExecuteRequest parses the answer or reports a lost session, and DoFetch runs the exchange. Bulk
 * downloads enter at ExecuteRequest and CDN downloads at DoFetch. Exchanges under way are
 * registered under mutex_, so that another thread can cancel them. Files are written with POSIX
 * calls and Linux's renameat2.
 */
#include "desktop/win/application/windows_api.h"

#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "desktop/win/application/device_version.h"
#include "platform/gzip.h"
#include "syncer/app/delegate.h"
#include "syncer/app/service/http_request.h"
#include "syncer/app/service/url.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// The limit itself still goes uncompressed: 1024 bytes are sent as they are, 1025 are compressed
// if the caller asked for it.
constexpr size_t kMaxUncompressedSize = 1024;

// write may take only part of the data, so the loop goes on from where it stopped. With 10 bytes
// of which 4 are taken, the next turn offers the other 6. An interrupted write is tried again, a
// count of zero is a failure and so cannot loop for ever, and empty data succeeds without a write.
bool WriteAll(int file, const std::string& data) {
  size_t written = 0;
  while (written < data.size()) {
    const ssize_t count = write(file, data.data() + written, data.size() - written);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    written += count;
  }
  return true;
}

// Nobody sees a file at path before it is whole, and one that stands there stays.
bool WriteNewFile(const std::string& path, const std::string& data) {
  // The temporary file lies beside its target, because a rename is atomic only within one file
  // system.
  const std::string temp_path = path + ".tmp";
  // O_TRUNC clears what an earlier attempt may have left behind.
  const int file = open(temp_path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) {
    LOG(ERROR) << "Failed to open file: " << temp_path;
    // A leftover may be what could not be opened; with it gone, a later attempt can create its
    // own.
    unlink(temp_path.c_str());
    return false;
  }
  // The data is forced to disk before the file gets its final name, or a crash could leave that
  // name on an incomplete file.
  bool written = WriteAll(file, data) && fsync(file) == 0;
  // close stands on the left of && so that it runs even when writing failed. Its own failure
  // counts too, since some write errors show up only there.
  written = close(file) == 0 && written;
  if (!written) {
    LOG(ERROR) << "Failed to write file: " << temp_path;
    unlink(temp_path.c_str());
    return false;
  }
  // The flag makes the rename fail if path exists, with no gap between check and rename. The new
  // data is then discarded and the result is false.
  if (renameat2(AT_FDCWD, temp_path.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) != 0) {
    LOG(ERROR) << "Couldn't rename '" << temp_path << "' to '" << path << "'.";
    unlink(temp_path.c_str());
    return false;
  }
  return true;
}

}  // namespace

// The header strings build on one another: the authorised ones end with the plain ones, and the
// compressed ones add a line to the authorised ones. Members are initialised in the order of their
// declaration, so that order must stay as it is.
WindowsAPI::WindowsAPI(Delegate* delegate, const std::string& base_url,
                       const std::string& oauth_token, const std::string& cdn_base_url,
                       const std::string& user_agent)
    : API(delegate, base_url, oauth_token, cdn_base_url),
      plain_headers_("Accept-Encoding: gzip\r\n"),
      authorised_headers_("Authorization: Bearer " + oauth_token + "\r\n" + plain_headers_),
      compressed_headers_(authorised_headers_ + "Content-Encoding: gzip\r\n"),
      user_agent_(user_agent) {
  UrlOrigin origin;
  // If base_url cannot be parsed, the set stays empty and no bulk download carries the token until
  // hosts are set.
  if (ParseUrl(base_url, &origin) == 0) trusted_hosts_.insert(origin.host);
}

// The copy has its own lock, its own set of requests and accepts requests from the start, so
// stopping one client does not stop the other.
std::unique_ptr<API> WindowsAPI::Copy() const {
  auto copy =
      std::make_unique<WindowsAPI>(delegate_, base_url_, oauth_token_, cdn_base_url_, user_agent_);
  copy->set_trusted_hosts(trusted_hosts_);
  return copy;
}

// Both steps happen under the lock that DoFetch takes to register a request. A request is
// therefore either registered in time to be cancelled here, or finds accepting_ false and is not
// sent.
void WindowsAPI::StopAcceptingRequests() {
  const Lock lock(&mutex_);
  accepting_ = false;
  for (const auto& request : requests_) request->Cancel();
  // The thread inside DoFetch holds its own reference, so the request outlives its removal from
  // the set.
  requests_.clear();
}

// Lets new requests through. Those that were cancelled are not sent again.
void WindowsAPI::ResumeAcceptingRequests() {
  const Lock lock(&mutex_);
  accepting_ = true;
}

// Works on a copy because the caller's request is const. The CHECK ends the program if the device
// version has not been set up. Partial serialisation lets a request go out even if a required
// field is unset.
template <typename Request>
std::string WindowsAPI::Serialize(const Request& request) {
  CHECK(DeviceVersion::Instance());
  Request copy(request);
  DeviceVersion::Instance()->GetDeviceVersion(copy.mutable_device_version());
  return copy.SerializePartialAsString();
}

// The call name becomes the last part of the path: "search" goes to base_url_ followed by
// "/2/search". Compression needs both the caller's wish and a body above the limit, and the
// Content-Encoding header is sent in just that case, as the two must agree.
bool WindowsAPI::Execute(const std::string& call, const std::string& request_data,
                         google::protobuf::MessageLite* response, bool compress, int* status_code) {
  const std::string url = base_url_ + "/2/" + call;
  if (compress && request_data.size() > kMaxUncompressedSize) {
    return ExecuteRequest("PUT", url, compressed_headers_, platform::Gzip(request_data), response,
                          status_code);
  }
  return ExecuteRequest("PUT", url, authorised_headers_, request_data, response, status_code);
}

// Returns true only if the exchange succeeded and the answer could be parsed. A failed exchange
// may also end the session, which the delegate is told before this returns.
bool WindowsAPI::ExecuteRequest(const std::string& method, const std::string& url,
                                const std::string& headers, const std::string& request_data,
                                google::protobuf::MessageLite* response, int* status_code) {
  int own_status_code = 0;
  // The status decides about signing out below, so it is needed even when the caller does not ask
  // for it.
  if (status_code == nullptr) status_code = &own_status_code;
  std::string response_data;
  if (!DoFetch(method, url, headers, request_data, &response_data, status_code)) {
    // An answer that broke off has no status. Its text may be anything that users wrote, and
    // signing out can delete the local database.
    if (*status_code != 0 && headers != plain_headers_) {
      // A request with plain headers does not get here: it carried no token, so its failure says
      // nothing about the session.
      const proto::api::SignOutReason_Code reason = GetSignOutReason(response_data);
      if (reason != proto::api::SignOutReason::VALID_TOKEN) delegate_->ClientShouldSignOut(reason);
    }
    return false;
  }
  // A response without its required fields is accepted. If parsing fails, response may be partly
  // filled. Just the size is logged, as the content may be private.
  if (!response->ParsePartialFromString(response_data)) {
    LOG(ERROR) << "Parsing response failed: " << response_data.size();
    return false;
  }
  return true;
}

// Runs one exchange on the calling thread. The lock is held to register and to deregister the
// request but not in between, so several exchanges can run at once.
bool WindowsAPI::DoFetch(const std::string& method, const std::string& url,
                         const std::string& headers, const std::string& request_data,
                         std::string* response_data, int* status_code) {
  std::shared_ptr<HttpRequest> request;
  {
    const Lock lock(&mutex_);
    // A refused request leaves response_data and status_code untouched, so a status that began at
    // 0 still reads as no answer.
    if (!accepting_) return false;
    request = HttpRequest::Create(method, url, user_agent_, headers, request_data);
    // Registered under the same lock as the check above; otherwise a stop between the two would
    // miss this request.
    requests_.insert(request);
  }
  // Runs without the lock. If it were held here, StopAcceptingRequests would have to wait for the
  // very exchange it wants to cut short.
  const bool success = request->Execute(response_data, status_code);
  const Lock lock(&mutex_);
  // Does nothing if StopAcceptingRequests has emptied the set in the meantime.
  requests_.erase(request);
  return success;
}

// The pattern for the typed calls that follow: the path and the message types differ, the body is
// not compressed and the HTTP status is dropped. SavePayloads departs from it.
bool WindowsAPI::Partial(const proto::api::PartialRequest& request,
                         proto::api::SyncerResponse* response) {
  return Execute("partial", Serialize(request), response);
}

// Takes the same types as Partial, so the compiler would not notice if the two paths were swapped.
// The same holds for ChecksumFilter and Checksum.
bool WindowsAPI::ZeroPartial(const proto::api::PartialRequest& request,
                             proto::api::SyncerResponse* response) {
  return Execute("zero-partial", Serialize(request), response);
}

bool WindowsAPI::ChecksumFilter(const proto::api::ChecksumRequest& request,
                                proto::api::SyncerResponse* response) {
  return Execute("checksum-filter", Serialize(request), response);
}

bool WindowsAPI::Checksum(const proto::api::ChecksumRequest& request,
                          proto::api::SyncerResponse* response) {
  return Execute("checksum", Serialize(request), response);
}

bool WindowsAPI::Backlog(const proto::api::BacklogRequest& request,
                         proto::api::SyncerResponse* response) {
  return Execute("backlog", Serialize(request), response);
}

bool WindowsAPI::RecordMetrics(const proto::api::RecordMetricsRequest& request,
                               proto::api::GenericResponse* response) {
  return Execute("metrics", Serialize(request), response);
}

bool WindowsAPI::GetParcels(const proto::api::GetParcelsRequest& request,
                            proto::api::SyncerResponse* response) {
  return Execute("get-parcels", Serialize(request), response);
}

bool WindowsAPI::GetObject(const proto::api::ObjectRequest& request,
                           proto::api::ObjectResponse* response) {
  return Execute("get-object", Serialize(request), response);
}

// Differs from GetObject in the path alone.
bool WindowsAPI::LoadObject(const proto::api::ObjectRequest& request,
                            proto::api::ObjectResponse* response) {
  return Execute("load-object", Serialize(request), response);
}

bool WindowsAPI::RequestAccess(const proto::api::AccessRequest& request,
                               proto::api::GenericResponse* response) {
  return Execute("request-access", Serialize(request), response);
}

bool WindowsAPI::UpdateThreadInsights(const proto::api::UpdateThreadInsightsRequest& request,
                                      proto::api::GenericResponse* response) {
  return Execute("update-thread-insights", Serialize(request), response);
}

bool WindowsAPI::GetThreadInsights(const proto::api::GetThreadInsightsRequest& request,
                                   proto::api::GetThreadInsightsResponse* response) {
  return Execute("get-thread-insights", Serialize(request), response);
}

bool WindowsAPI::RestoreVersion(const proto::api::RestoreVersionRequest& request,
                                proto::api::SyncerResponse* response) {
  return Execute("restore-version", Serialize(request), response);
}

// Has a request type of its own, unlike the pairs above that share one, but answers with the same
// type as RestoreVersion.
bool WindowsAPI::RestoreVersionFromHash(const proto::api::RestoreVersionFromHashRequest& request,
                                        proto::api::SyncerResponse* response) {
  return Execute("restore-version-from-hash", Serialize(request), response);
}

bool WindowsAPI::LoadDocumentVersion(const proto::api::LoadDocumentVersionRequest& request,
                                     proto::api::LoadDocumentVersionResponse* response) {
  return Execute("load-document-version", Serialize(request), response);
}

bool WindowsAPI::LoadDocumentVersionHistory(
    const proto::api::LoadDocumentVersionHistoryRequest& request,
    proto::api::LoadDocumentVersionHistoryResponse* response) {
  return Execute("load-document-version-history", Serialize(request), response);
}

// Blocks like the other calls until the answer is in or StopAcceptingRequests cancels it, so it
// does not belong on a thread that must stay responsive.
bool WindowsAPI::Search(const proto::api::SearchRequest& request,
                        proto::api::SearchResponse* response) {
  return Execute("search", Serialize(request), response);
}

bool WindowsAPI::MoveFolder(const proto::api::MoveFolderRequest& request,
                            proto::api::SyncerResponse* response) {
  return Execute("move-folder", Serialize(request), response);
}

bool WindowsAPI::RefetchFormulaImports(const proto::api::RefetchFormulaImportsRequest& request,
                                       proto::api::RefetchFormulaImportsResponse* response) {
  return Execute("refetch-formula-imports", Serialize(request), response);
}

bool WindowsAPI::Account(const proto::api::AccountRequest& request,
                         proto::api::AccountResponse* response) {
  return Execute("account", Serialize(request), response);
}

bool WindowsAPI::Invite(const proto::api::InviteRequest& request,
                        proto::api::InviteResponse* response) {
  return Execute("invite", Serialize(request), response);
}

bool WindowsAPI::ImportServiceAddressBook(
    const proto::api::ImportServiceAddressBookRequest& request,
    proto::api::ImportAddressBookResponse* response) {
  return Execute("import-service-address-book", Serialize(request), response);
}

bool WindowsAPI::AddContacts(const proto::api::AddContactsRequest& request,
                             proto::api::AddContactsResponse* response) {
  return Execute("add-contacts", Serialize(request), response);
}

bool WindowsAPI::RecoverThread(const proto::api::RecoverThreadRequest& request,
                               proto::api::RecoverThreadResponse* response) {
  return Execute("recover-thread", Serialize(request), response);
}

bool WindowsAPI::WipeoutThread(const proto::api::WipeoutThreadRequest& request,
                               proto::api::SyncerResponse* response) {
  return Execute("wipeout-thread", Serialize(request), response);
}

bool WindowsAPI::RecordSearchFeedback(const proto::api::RecordSearchFeedbackRequest& request,
                                      proto::api::SyncerResponse* response) {
  return Execute("record-search-feedback", Serialize(request), response);
}

bool WindowsAPI::GetSearchFeedback(const proto::api::GetSearchFeedbackRequest& request,
                                   proto::api::GetSearchFeedbackResponse* response) {
  return Execute("get-search-feedback", Serialize(request), response);
}

bool WindowsAPI::ElementLeaveFeedback(const proto::api::ElementLeaveFeedbackRequest& request,
                                      proto::api::SyncerResponse* response) {
  return Execute("element-leave-feedback", Serialize(request), response);
}

bool WindowsAPI::UpdateSpreadsheetLink(const proto::api::UpdateSpreadsheetLinkRequest& request,
                                       proto::api::UpdateSpreadsheetLinkResponse* response) {
  return Execute("update-spreadsheet-link", Serialize(request), response);
}

bool WindowsAPI::ConvertFolderToWorkgroup(
    const proto::api::ConvertFolderToWorkgroupRequest& request,
    proto::api::SyncerResponse* response) {
  return Execute("convert-folder-to-workgroup", Serialize(request), response);
}

bool WindowsAPI::ResolveInviteLink(const proto::api::ResolveInviteLinkRequest& request,
                                   proto::api::ResolveInviteLinkResponse* response) {
  return Execute("resolve-invite-link", Serialize(request), response);
}

// The request's own flag asks for compression, yet a body of up to 1024 bytes still goes out
// plain. The status is handed on so that the caller can tell kinds of failure apart.
bool WindowsAPI::SavePayloads(const proto::api::SavePayloadsRequest& request,
                              proto::api::SyncerResponse* response, int* status_code) {
  return Execute("save-payloads", Serialize(request), response, request.compress_request(),
                 status_code);
}

std::string WindowsAPI::BulkPayloadUrl(const std::string& url) {
  const bool has_scheme =
      strncasecmp(url.c_str(), "http://", 7) == 0 || strncasecmp(url.c_str(), "https://", 8) == 0;
  return has_scheme ? url : "https://" + url;
}

// Needs a whole URL, since the scheme must be https. The host has to match in full, though not in
// case: with "a.example" in the set, "A.Example" matches and "b.a.example" does not. The set
// orders names by case, so it is scanned and not searched with find. A URL that cannot be parsed
// gets no token.
bool WindowsAPI::IsTrusted(const std::string& url) const {
  UrlOrigin origin;
  if (ParseUrl(url, &origin) != 0 || origin.scheme != "https") return false;
  return std::any_of(trusted_hosts_.begin(), trusted_hosts_.end(), [&](const std::string& host) {
    return strcasecmp(host.c_str(), origin.host.c_str()) == 0;
  });
}

// The decision about the token is made on the completed URL, the same one that is fetched. Asked
// about the short form, IsTrusted would find no https scheme. A failure at a host without the
// token cannot sign the user out.
bool WindowsAPI::DownloadBulkPayload(const std::string& url, Payload* payload) {
  const std::string full_url = BulkPayloadUrl(url);
  return ExecuteRequest("GET", full_url, IsTrusted(full_url) ? authorised_headers_ : plain_headers_,
                        "", payload, nullptr);
}

// Calls DoFetch directly because the answer is a file's bytes and not a message to parse. The data
// is held in memory and written only after the whole download succeeded. The result is also false
// if something already stands at path.
bool WindowsAPI::CdnDownloadHashToPath(const std::string& hash, const std::string& path) {
  std::string data;
  return DoFetch("GET", cdn_base_url_ + "/" + hash, plain_headers_, "", &data, nullptr) &&
         WriteNewFile(path, data);
}

}  // namespace syncer
