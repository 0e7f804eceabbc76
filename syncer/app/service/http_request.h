#ifndef SYNCER_APP_SERVICE_HTTP_REQUEST_H_
#define SYNCER_APP_SERVICE_HTTP_REQUEST_H_

#include <condition_variable>
#include <memory>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

// One HTTP exchange, run on a thread of its own so that its caller can be released at any time.
// The thread holds the request until the exchange has ended, whoever still waits for it.
class HttpRequest : public std::enable_shared_from_this<HttpRequest> {
 public:
  // The headers are lines that each end in "\r\n".
  static std::shared_ptr<HttpRequest> Create(const std::string& method, const std::string& url,
                                             const std::string& user_agent,
                                             const std::string& headers,
                                             const std::string& request_data);

  // To be called once, with an empty response_data. True only where the answer has status 200. The
  // body comes decoded, also that of a refusal, unless a redirect led to it: that is not the word
  // of the host that was asked. Where no whole answer came, or one too large, the status is 0.
  // status_code may be null.
  bool Execute(std::string* response_data, int* status_code);

  // Makes Execute return false at once. The exchange itself goes on in the background.
  void Cancel();

  // Aborts all exchanges, cancelled ones included, and waits until none runs. A program calls it
  // before it leaves main, as they use what is destroyed after that.
  static void WaitForWorkers();

 private:
  friend class HttpRequestPeer;  // a test's

  HttpRequest(const std::string& method, const std::string& url, const std::string& user_agent,
              const std::string& headers, const std::string& request_data);

  void Run();
  bool DoExecute(std::string* response_data, int* status_code);

  const std::string method_;
  const std::string url_;
  const std::string user_agent_;
  const std::string headers_;
  const std::string request_data_;
  size_t max_answer_size_ = size_t{512} << 20;  // as received, and decoded

  // Guards what follows. The exchange stores its result only while done_ is false.
  Mutex mutex_;
  std::condition_variable_any signal_;
  bool done_ = false;
  bool success_ = false;
  std::string response_data_;
  int status_code_ = 0;
};

}  // namespace syncer

#endif  // SYNCER_APP_SERVICE_HTTP_REQUEST_H_
