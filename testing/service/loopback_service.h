#ifndef TESTING_SERVICE_LOOPBACK_SERVICE_H_
#define TESTING_SERVICE_LOOPBACK_SERVICE_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "api.pb.h"
#include "syncer/core/base/mutex.h"
#include "testing/service/http_server.h"

namespace syncer::testing {

// A small service to run the engine against, in this process: it keeps one account's objects and
// answers the sync protocol on the loopback address. Endpoints that it doesn't know get an empty
// answer.
//
// What carries marks is a client's edit, and the service adds its part: a new message's time and
// number, an entry's position, a folder's path, a thread's star, a new workgroup's folder. What has
// none is stored as it is.
class LoopbackService {
 public:
  LoopbackService();

  // What records the requests and scripts the replies.
  HttpServer& server() { return server_; }

  // The base URLs for the client.
  std::string api_base_url() const { return server_.url(); }
  std::string cdn_base_url() const { return server_.url() + "/cdn"; }

  // Stores objects as another client's upload would, under permanent ids, and parcels as they are.
  // Returns the push that the service sends for them.
  proto::api::SyncerResponse Put(const Payload& payload);

  // Hears each push that an upload causes, in order, as all of the account's clients do: also the
  // one that sent it.
  using Listener = std::function<void(const proto::api::SyncerResponse& push)>;
  void set_listener(Listener listener);

  // Takes a root from the account, with all that lies under it; from then on uploads for it are
  // refused, by leaving them out of the answer. Returns the push for it.
  proto::api::SyncerResponse Remove(const std::string& root_id);

  // All that the account has.
  Payload Contents() const;

  // Returns the URL to announce.
  std::string AddBulkPayload(const Payload& payload);
  // What the CDN has under the hash.
  void AddFile(const std::string& hash, const std::string& data);

  // How many objects an answer holds at most, where the request names a user action and so can be
  // continued. At first there is no limit.
  void set_chunk_size(size_t chunk_size);

 private:
  // An object, or a spreadsheet's cell.
  struct Object {
    std::unique_ptr<google::protobuf::Message> message;
    // Its list in a payload; null for a cell, which lies in a group of its document's.
    const google::protobuf::FieldDescriptor* list = nullptr;
    Payload::DocumentCellSections group;
    std::string root_id;
    int64_t updated_usec = 0;
  };

  // The answer to a request that goes on over several.
  struct Download {
    std::vector<std::string> ids;
    int64_t updated_usec = 0;
  };

  // What the service gave a message when it first came.
  struct SentMessage {
    int64_t created_usec = 0;
    int64_t sent_sequence = 0;
  };

  int Handle(const HttpServer::Request& request, std::string* body);
  template <typename Request, typename Response>
  int Call(Response (LoopbackService::*method)(const Request&), const std::string& data,
           std::string* body);
  proto::api::SyncerResponse Partial(const proto::api::PartialRequest& request);
  proto::api::SyncerResponse SavePayloads(const proto::api::SavePayloadsRequest& request);
  proto::api::SyncerResponse ChecksumFilter(const proto::api::ChecksumRequest& request);
  proto::api::SyncerResponse Checksum(const proto::api::ChecksumRequest& request);
  proto::api::SyncerResponse Backlog(const proto::api::BacklogRequest& request);
  proto::api::SyncerResponse GetParcels(const proto::api::GetParcelsRequest& request);
  proto::api::ObjectResponse LoadObject(const proto::api::ObjectRequest& request);

  // The ids of the roots' objects that changed after a time, cells last as they need their row and
  // column. Without roots it means all.
  std::vector<std::string> Find(const std::set<std::string>& root_ids, int64_t after_usec) const;
  // Fills the payload with one part of the download: all of it where the action is empty. Returns
  // the time up to which the client then has everything, or 0 where more follows.
  int64_t FillChunk(const std::string& action, int sequence, const std::vector<std::string>& ids,
                    proto::api::SyncerResponse* response);
  void Append(const std::string& id, Payload* payload) const;

  Payload WithoutRemovedRoots(const Payload& sent) const;
  // Takes in what a client sent, and returns the permanent ids of all that it changed.
  std::vector<std::string> Save(Payload payload);
  // Adds the folders that new workgroups name and nobody has made.
  void AddWorkgroupFolders(Payload* payload) const;
  std::string SaveObject(const google::protobuf::Message& sent,
                         const google::protobuf::FieldDescriptor* list,
                         const Payload::DocumentCellSections& group);
  void NextVersion(const std::string& id);
  // Makes the permanent id of a temporary one, where it has none yet.
  void AssignId(const std::string& id, const std::string& root_id);
  std::string PermanentId(const std::string& id) const;
  void ReplaceTempIds(google::protobuf::Message* message) const;

  // loopback_service_rules.cc. Each rule adds the objects that it has changed to the set.
  template <typename Kind>
  Kind* Stored(const std::string& id);
  // Remembers what the rules need to know of an object that was saved.
  void Note(const std::string& id);
  void ApplyRules(const std::string& id, const std::set<int>& marks,
                  std::set<std::string>* changed_ids);
  void Send(syncer::Message* message, std::set<std::string>* changed_ids);
  void UpdateStar(const std::string& thread_id, std::set<std::string>* changed_ids);
  void UpdatePath(Folder* folder, std::set<std::string>* changed_ids);

  std::map<std::string, uint64_t> RootChecksums() const;
  uint64_t CompoundChecksum() const;

  // Guards what follows.
  mutable Mutex mutex_;
  std::map<std::string, Object> objects_;
  std::map<std::string, std::string> permanent_ids_;       // by temporary id
  std::map<std::pair<int, std::string>, Parcel> parcels_;  // by type and key
  std::vector<std::string> bulk_payloads_;
  std::map<std::string, std::string> files_;   // by hash
  std::map<std::string, Download> downloads_;  // by user action
  std::map<uint64_t, std::map<std::string, uint64_t>> filter_bases_;
  std::map<std::string, int64_t> client_sequences_;     // the last upload of each client
  std::map<std::string, SentMessage> sent_messages_;    // by id
  std::map<std::string, int64_t> last_sent_sequences_;  // by thread
  std::map<std::string, std::string> top_positions_;    // by folder
  std::set<std::string> star_folder_ids_;
  std::set<std::string> removed_root_ids_;
  Listener listener_;
  int64_t last_updated_usec_ = 0;
  size_t chunk_size_ = SIZE_MAX;

  HttpServer server_;  // last, as it calls this object
};

}  // namespace syncer::testing

#endif  // TESTING_SERVICE_LOOPBACK_SERVICE_H_
