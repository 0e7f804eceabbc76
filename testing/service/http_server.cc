/*
 * Serves HTTP/1.1 over loopback sockets and lets a test bend the answers. Accept starts a detached
 * thread per connection, on which Serve alternates between ReadRequest and Answer until one of
 * them fails or the connection is to close. Answer records the request, picks a scripted, default
 * or ordinary reply, and may wait for Release before it sends. mutex_ guards the shared state, and
 * changed_ wakes those who wait for requests, releases or the end of connections.
 */
#include "testing/service/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>

#include "platform/gzip.h"
#include "syncer/core/base/log.h"

namespace syncer::testing {
namespace {

bool SendAll(int connection, const std::string& data) {
  size_t sent = 0;
  while (sent < data.size()) {
    // send may take just a part, hence the loop. MSG_NOSIGNAL turns a connection closed by the
    // client into an error here instead of a SIGPIPE that ends the process.
    const ssize_t count = send(connection, data.data() + sent, data.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) return false;
    sent += count;
  }
  return true;
}

// Reads more of the connection into the buffer.
bool Receive(int connection, std::string* buffer) {
  char data[65536];
  const ssize_t count = recv(connection, data, sizeof(data), 0);
  if (count <= 0) return false;
  buffer->append(data, count);
  return true;
}

void ParseHead(const std::string& head, HttpServer::Request* request) {
  std::istringstream lines(head);
  std::string line;
  std::getline(lines, line);
  std::istringstream(line) >> request->method >> request->path;
  while (std::getline(lines, line)) {
    const size_t colon = line.find(": ");
    if (colon == std::string::npos) continue;
    std::string name = line.substr(0, colon);
    std::transform(name.begin(), name.end(), name.begin(), [](char c) { return std::tolower(c); });
    std::string& value = request->headers[name];
    if (!value.empty()) value += ", ";
    // The head comes without its final line break, so the last line has no '\r'. find then returns
    // npos, and the huge count makes substr run to the end.
    value += line.substr(colon + 2, line.find('\r') - colon - 2);
  }
}

// Takes the next request out of what the connection brings; false at its end.
bool ReadRequest(int connection, std::string* buffer, HttpServer::Request* request) {
  size_t end;
  while ((end = buffer->find("\r\n\r\n")) == std::string::npos) {
    if (!Receive(connection, buffer)) return false;
  }
  ParseHead(buffer->substr(0, end), request);
  // What follows the head stays in the buffer: it is the body, and perhaps the start of the next
  // request.
  buffer->erase(0, end + 4);
  const auto length = request->headers.find("content-length");
  // Without a content-length the body counts as empty.
  const size_t size = length == request->headers.end() ? 0 : std::stoul(length->second);
  while (buffer->size() < size) {
    if (!Receive(connection, buffer)) return false;
  }
  request->body = buffer->substr(0, size);
  buffer->erase(0, size);
  const auto encoding = request->headers.find("content-encoding");
  if (encoding == request->headers.end()) return true;
  // The input is a copy because the output overwrites the same string. Any content-encoding is
  // taken for gzip.
  return platform::Gunzip(std::string(request->body), &request->body);
}

}  // namespace

HttpServer::HttpServer(Handler handler) : handler_(std::move(handler)) {
  listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof(address);
  CHECK(bind(listener_, reinterpret_cast<sockaddr*>(&address), size) == 0);
  CHECK(listen(listener_, SOMAXCONN) == 0);
  // The port was left 0 for the system to choose, so it has to be read back.
  CHECK(getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size) == 0);
  url_ = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  accept_thread_ = std::thread([this] { Accept(); });
}

HttpServer::~HttpServer() {
  shutdown(listener_, SHUT_RDWR);  // ends accept
  // Joined before the listener closes, so that accept can't meet a reused descriptor; afterwards
  // no connection can be added.
  accept_thread_.join();
  close(listener_);
  const Lock lock(&mutex_);
  // Wakes the threads that hold a reply, while the shutdowns below wake those in recv. The
  // destructor must outwait them all, since they are detached and use this object.
  stopping_ = true;
  changed_.notify_all();
  for (const int connection : connections_) shutdown(connection, SHUT_RDWR);
  while (!connections_.empty()) changed_.wait(mutex_);
}

void HttpServer::Accept() {
  int connection;
  while ((connection = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0) {
    const int on = 1;
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    const Lock lock(&mutex_);
    // Inserted before the thread starts, so that the destructor knows of every connection that has
    // one.
    connections_.insert(connection);
    std::thread([this, connection] { Serve(connection); }).detach();
  }
}

void HttpServer::Serve(int connection) {
  std::string buffer;
  Request request;
  while (ReadRequest(connection, &buffer, &request) && Answer(connection, request)) request = {};
  const Lock lock(&mutex_);
  // Closed and erased under one lock: the system may hand out the same number at once, and Accept
  // must not insert it before the old entry is gone.
  close(connection);
  connections_.erase(connection);
  changed_.notify_all();
}

bool HttpServer::Answer(int connection, const Request& request) {
  Scripted scripted = {};
  bool keep_alive;
  {
    const Lock lock(&mutex_);
    // Recorded before the answer is made, so WaitForRequests can return while the reply is still
    // held.
    requests_[request.path].push_back(request);
    changed_.notify_all();
    keep_alive = keep_alive_;
    auto& queue = scripts_[request.path];
    if (!queue.empty()) {
      scripted = queue.front();
      queue.pop_front();
    } else if (default_reply_) {
      scripted = Number(default_reply_(request));
    }
  }
  const Reply& reply = scripted.reply;
  int status = reply.status;
  std::string body;
  if (reply.body) {
    body = *reply.body;
  } else {
    // The handler runs before any hold, and also where the reply sets another status. A scripted
    // 500 thus reports failure for a request that took effect.
    const int own_status = handler_(request, &body);
    if (status == 200) status = own_status;
  }
  {
    const Lock lock(&mutex_);
    while (last_released_ < scripted.hold && !stopping_) changed_.wait(mutex_);
  }
  if (status == 0) return false;

  std::string head = "HTTP/1.1 " + std::to_string(status) + " -\r\n" + reply.headers;
  if (reply.gzip) {
    body = platform::Gzip(body);
    head += "Content-Encoding: gzip\r\n";
  }
  if (!keep_alive) head += "Connection: close\r\n";
  // An answer that is cut off promises a byte more, so that an empty one can be cut off too.
  const size_t size = body.size() + (reply.cut_off ? 1 : 0);
  // A body of 10 bytes is announced as 11 and sent as 5; an empty one is announced as 1.
  if (reply.cut_off) body.resize(body.size() / 2);
  if (status != 204) head += "Content-Length: " + std::to_string(size) + "\r\n";
  return SendAll(connection, head + "\r\n" + body) && keep_alive && !reply.cut_off;
}

void HttpServer::Script(const std::string& path, const Reply& reply) {
  const Lock lock(&mutex_);
  scripts_[path].push_back(Number(reply));
}

HttpServer::Scripted HttpServer::Number(const Reply& reply) {
  // Needs mutex_. Held replies are numbered 1, 2 and so on when they are scripted, so Release also
  // frees those not yet asked for. Number 0 doesn't wait, as last_released_ starts at 0.
  return {reply, reply.held ? ++last_hold_ : 0};
}

void HttpServer::set_default_reply(std::function<Reply(const Request& request)> choose) {
  const Lock lock(&mutex_);
  default_reply_ = std::move(choose);
}

void HttpServer::ClearScripts() {
  const Lock lock(&mutex_);
  // Replies already taken from a queue go on, and held ones among them still need Release.
  scripts_.clear();
}

void HttpServer::Release() {
  const Lock lock(&mutex_);
  last_released_ = last_hold_;
  changed_.notify_all();
}

void HttpServer::set_keep_alive(bool keep_alive) {
  const Lock lock(&mutex_);
  keep_alive_ = keep_alive;
}

std::vector<HttpServer::Request> HttpServer::Requests(const std::string& path) const {
  const Lock lock(&mutex_);
  const auto found = requests_.find(path);
  return found == requests_.end() ? std::vector<Request>() : found->second;
}

void HttpServer::WaitForRequests(const std::string& path, size_t count) const {
  const Lock lock(&mutex_);
  while (true) {
    const auto found = requests_.find(path);
    if (found != requests_.end() && found->second.size() >= count) return;
    // There is no time limit: the wait lasts until enough requests have come.
    changed_.wait(mutex_);
  }
}

}  // namespace syncer::testing
