#include "syncer/app/service/http_request.h"

#include <curl/curl.h>
#include <strings.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/gzip.h"
#include "syncer/app/service/url.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// The threads that run exchanges. Never destroyed, as they may outlive main. A thread takes the
// mutex to leave, and holds it until it is gone; none is needed to count a new one.
struct Workers {
  std::mutex mutex;
  std::condition_variable changed;
  std::atomic<int> count = 0;
  std::atomic<int> waiters = 0;  // for all to be gone
};

Workers& GetWorkers() {
  static Workers* const workers = new Workers;
  return *workers;
}

// Idle handles keep their connections open for later requests. Never destroyed, as above.
class HandlePool {
 public:
  static HandlePool& Instance() {
    static HandlePool* const pool = new HandlePool;
    return *pool;
  }

  CURL* Take() {
    const Lock lock(&mutex_);
    if (idle_.empty()) return curl_easy_init();
    CURL* const handle = idle_.back();
    idle_.pop_back();
    return handle;
  }

  void Return(CURL* handle) {
    curl_easy_reset(handle);
    {
      const Lock lock(&mutex_);
      if (idle_.size() < kMaxIdle) {
        idle_.push_back(handle);
        return;
      }
    }
    curl_easy_cleanup(handle);
  }

 private:
  static constexpr size_t kMaxIdle = 8;

  HandlePool() { curl_global_init(CURL_GLOBAL_ALL); }

  Mutex mutex_;
  std::vector<CURL*> idle_;
};

struct Body {
  std::string data;
  size_t max_size;
};

// Taking less than is offered fails the exchange.
size_t AppendToBody(char* data, size_t size, size_t count, void* out) {
  Body* const body = static_cast<Body*>(out);
  if (size * count > body->max_size - body->data.size()) return 0;
  body->data.append(data, size * count);
  return size * count;
}

// Asked about once a second while nothing moves.
int ShouldAbort(void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return GetWorkers().waiters > 0;
}

// The last answer's encodings, in the order in which they were applied.
std::string ContentEncoding(CURL* handle) {
  std::string encoding;
  curl_header* header;
  for (size_t i = 0;
       curl_easy_header(handle, "Content-Encoding", i, CURLH_HEADER, -1, &header) == CURLHE_OK;
       ++i) {
    encoding += (i > 0 ? ", " : "") + std::string(header->value);
  }
  return encoding;
}

// Not left to the library, which takes half a stream for the whole and unpacks layer after layer.
// One layer of gzip is all that we offer.
bool Decode(const std::string& encoding, Body body, std::string* out) {
  const auto is = [&](const char* name) { return strcasecmp(encoding.c_str(), name) == 0; };
  if (is("") || is("identity")) {
    *out = std::move(body.data);
    return true;
  }
  return (is("gzip") || is("x-gzip")) && platform::Gunzip(body.data, out, body.max_size);
}

curl_slist* HeaderList(const std::string& headers) {
  // A name without a value removes the line that the library adds by itself.
  curl_slist* list = nullptr;
  for (const char* name : {"Content-Type:", "Expect:", "Accept:"}) {
    list = curl_slist_append(list, name);
  }
  size_t start = 0;
  for (size_t end; (end = headers.find("\r\n", start)) != std::string::npos; start = end + 2) {
    list = curl_slist_append(list, headers.substr(start, end - start).c_str());
  }
  return list;
}

}  // namespace

std::shared_ptr<HttpRequest> HttpRequest::Create(const std::string& method, const std::string& url,
                                                 const std::string& user_agent,
                                                 const std::string& headers,
                                                 const std::string& request_data) {
  return std::shared_ptr<HttpRequest>(
      new HttpRequest(method, url, user_agent, headers, request_data));
}

HttpRequest::HttpRequest(const std::string& method, const std::string& url,
                         const std::string& user_agent, const std::string& headers,
                         const std::string& request_data)
    : method_(method),
      url_(url),
      user_agent_(user_agent),
      headers_(headers),
      request_data_(request_data) {}

bool HttpRequest::Execute(std::string* response_data, int* status_code) {
  CHECK(response_data);
  CHECK(response_data->empty());

  Workers& workers = GetWorkers();
  ++workers.count;
  try {
    std::thread([&workers, self = shared_from_this()]() mutable {
      self->Run();
      self.reset();
      std::unique_lock lock(workers.mutex);
      --workers.count;
      // Only then is what the libraries keep for the thread gone too.
      std::notify_all_at_thread_exit(workers.changed, std::move(lock));
    }).detach();
  } catch (const std::system_error& error) {
    LOG(ERROR) << "Could not start a thread for " << UrlForLog(url_) << ": " << error.what();
    Cancel();
    const std::lock_guard lock(workers.mutex);
    --workers.count;
    workers.changed.notify_all();
  }

  const Lock lock(&mutex_);
  while (!done_) signal_.wait(mutex_);
  if (status_code != nullptr) *status_code = status_code_;
  response_data->swap(response_data_);
  return success_;
}

void HttpRequest::Run() {
  std::string response_data;
  int status_code = 0;
  const bool success = DoExecute(&response_data, &status_code);

  const Lock lock(&mutex_);
  if (done_) return;  // cancelled: the caller may be about to read the result
  done_ = true;
  success_ = success;
  response_data_.swap(response_data);
  status_code_ = status_code;
  signal_.notify_all();
}

void HttpRequest::Cancel() {
  const Lock lock(&mutex_);
  done_ = true;
  success_ = false;
  response_data_.clear();
  status_code_ = 0;
  signal_.notify_all();
}

void HttpRequest::WaitForWorkers() {
  Workers& workers = GetWorkers();
  std::unique_lock lock(workers.mutex);
  ++workers.waiters;
  while (workers.count > 0) workers.changed.wait(lock);
  --workers.waiters;
}

bool HttpRequest::DoExecute(std::string* response_data, int* status_code) {
  CHECK(status_code);
  const std::string log_url = UrlForLog(url_);
  UrlOrigin origin;
  if (const int error = ParseUrl(url_, &origin)) {
    LOG(ERROR) << "InternetCrackUrl failed (" << error << ") in cracking " << log_url;
    return false;
  }
  if (request_data_.empty()) {
    LOG(INFO) << method_ << " " << log_url;
  } else {
    LOG(INFO) << method_ << " " << log_url << " (" << request_data_.size() << " bytes)";
  }

  CURL* const handle = HandlePool::Instance().Take();
  if (handle == nullptr) return false;
  curl_easy_setopt(handle, CURLOPT_URL, url_.c_str());
  curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
  if (method_ == "GET") {
    curl_easy_setopt(handle, CURLOPT_HTTPGET, 1L);
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(handle, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR,
                     origin.scheme == "https" ? "https" : "http,https");
  } else {
    curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, method_.c_str());
    curl_easy_setopt(handle, CURLOPT_POSTFIELDS, request_data_.data());
    curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE,
                     static_cast<curl_off_t>(request_data_.size()));
  }
  curl_slist* const headers = HeaderList(headers_);
  curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers);
  curl_easy_setopt(handle, CURLOPT_USERAGENT, user_agent_.c_str());
  curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
  // There is no limit on the whole exchange, but one that stands still for a minute has failed.
  curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT_MS, 30000L);
  curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, 60L);
  curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, ShouldAbort);
  curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
  Body body = {"", max_answer_size_};
  curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, AppendToBody);
  curl_easy_setopt(handle, CURLOPT_WRITEDATA, &body);

  const CURLcode result = curl_easy_perform(handle);
  long status = 0;
  curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
  long redirects = 0;
  curl_easy_getinfo(handle, CURLINFO_REDIRECT_COUNT, &redirects);
  const std::string encoding = ContentEncoding(handle);
  HandlePool::Instance().Return(handle);
  curl_slist_free_all(headers);

  if (result != CURLE_OK) {
    // The status that may have come says nothing about an answer that didn't end.
    if (status == 0 || result == CURLE_WRITE_ERROR) {
      LOG(ERROR) << method_ << " " << log_url << " failed: " << result;
    }
    return false;
  }
  // A refusal can sign the user out, but a host that a redirect led to never saw the token.
  const bool has_body = status == 200 || (redirects == 0 && !body.data.empty());
  if (has_body && !Decode(encoding, std::move(body), response_data)) {
    LOG(ERROR) << method_ << " " << log_url << " failed: could not decode the answer";
    response_data->clear();
    return false;
  }
  *status_code = static_cast<int>(status);
  if (status != 200) {
    LOG(ERROR) << method_ << " " << log_url << " failed with HTTP status: " << status;
  }
  return status == 200;
}

}  // namespace syncer
