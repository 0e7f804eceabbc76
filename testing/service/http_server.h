#ifndef TESTING_SERVICE_HTTP_SERVER_H_
#define TESTING_SERVICE_HTTP_SERVER_H_

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace syncer::testing {

// A plain HTTP server on 127.0.0.1, on a port that the system picks, with a thread for each
// connection. It records what it is asked, and can be told to misbehave. Its callers need
// no_proxy=127.0.0.1 in their environment, or a proxy gets the calls.
class HttpServer {
 public:
  struct Request {
    std::string method;
    std::string path;
    std::map<std::string, std::string> headers;  // by lower-case name; repeated lines joined
    std::string body;                            // decoded
  };

  // Returns the status, and fills the body. Called on several threads at once.
  using Handler = std::function<int(const Request& request, std::string* body)>;

  // What one request gets in place of the ordinary answer.
  struct Reply {
    int status = 200;                      // 0 closes the connection without an answer
    std::optional<std::string> body = {};  // where set, the handler never hears of the request
    bool held = false;                     // the answer waits for Release
    bool cut_off = false;                  // the connection closes half-way through the body
    bool gzip = false;
    std::string headers = {};  // more lines, each ending in "\r\n"
  };

  explicit HttpServer(Handler handler);
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;
  HttpServer& operator=(const HttpServer&) = delete;

  // Without a slash at its end.
  const std::string& url() const { return url_; }

  // The next request for the path gets the reply. Several replies for one path queue up.
  void Script(const std::string& path, const Reply& reply);
  void ClearScripts();

  // Chooses what requests without a script get; null ends it. Called for one request at a time.
  void set_default_reply(std::function<Reply(const Request& request)> choose);

  // Lets go every reply that is held so far.
  void Release();

  // Whether connections stay open for more requests, as they do at first.
  void set_keep_alive(bool keep_alive);

  // The requests for the path so far, oldest first.
  std::vector<Request> Requests(const std::string& path) const;

  // Waits until the path has been asked for this many times in all.
  void WaitForRequests(const std::string& path, size_t count) const;

 private:
  struct Scripted {
    Reply reply;
    int hold;  // where held, Release must have been called for this number
  };

  Scripted Number(const Reply& reply);

  void Accept();
  void Serve(int connection);
  // Handles one request; false where the connection is to be closed.
  bool Answer(int connection, const Request& request);

  const Handler handler_;
  int listener_;
  std::string url_;
  std::thread accept_thread_;

  // Guards what follows.
  mutable Mutex mutex_;
  mutable std::condition_variable_any changed_;
  bool stopping_ = false;
  bool keep_alive_ = true;
  std::set<int> connections_;
  std::map<std::string, std::vector<Request>> requests_;
  std::map<std::string, std::deque<Scripted>> scripts_;
  std::function<Reply(const Request& request)> default_reply_;
  int last_hold_ = 0;
  int last_released_ = 0;
};

}  // namespace syncer::testing

#endif  // TESTING_SERVICE_HTTP_SERVER_H_
