#ifndef EXAMPLES_TWO_MACHINES_SERVICE_H_
#define EXAMPLES_TWO_MACHINES_SERVICE_H_

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

namespace syncer::testing {
class LoopbackService;
}

// Stands in for the service and the network. It has Ada's account, with a document and a chat with
// Ben, and tells her machines apart by their session tokens.
class Service {
 public:
  Service();
  ~Service();

  std::string user_id() const;
  std::string api_base_url() const;
  std::string cdn_base_url() const;

  // Once it is closed, no frame is on its way.
  using Websocket = std::function<void(const std::string& frame, bool notify)>;
  void OpenWebsocket(const std::string& token, Websocket websocket);
  void CloseWebsocket(const std::string& token);

  // Out of reach, a machine's requests fail and its frames are lost.
  void SetReachable(const std::string& token, bool reachable);

  void BenWrites(const std::string& text);

 private:
  bool IsReachable(const std::string& token);
  void Push(const std::string& frame, bool notify);

  std::mutex websockets_mutex_;
  std::map<std::string, Websocket> websockets_;
  std::mutex unreachable_mutex_;
  std::set<std::string> unreachable_;

  const std::unique_ptr<syncer::testing::LoopbackService> service_;  // last, as it calls this
};

#endif  // EXAMPLES_TWO_MACHINES_SERVICE_H_
