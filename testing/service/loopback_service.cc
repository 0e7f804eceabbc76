/*
 * Plays the sync service in memory, behind an HttpServer. Uploads pass through Save, which swaps
 * temporary ids for permanent ones, merges the marked fields into objects_ and gives what changed
 * a new version; Append then copies the results into the answer. Downloads go from Find, which
 * picks and sorts ids, through FillChunk to Append. Checksums are computed from the stored
 * objects, so that a client can compare its replica by root. The public methods and Handle take
 * mutex_, and the private methods rely on it being held.
 */
#include "testing/service/loopback_service.h"

#include <algorithm>
#include <tuple>

#include "syncer/core/base/id.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

constexpr size_t kMaxFilterBases = 8;

// All kinds of objects name the fields of their header alike.
const FieldDescriptor* Field(const Message& object, const std::string& name) {
  // Null where the kind has no such field, so callers must ask for names that the object's kind
  // has.
  return object.GetDescriptor()->FindFieldByName(name);
}

std::string GetString(const Message& object, const std::string& name) {
  return object.GetReflection()->GetString(object, Field(object, name));
}

void SetString(const std::string& name, const std::string& value, Message* object) {
  object->GetReflection()->SetString(object, Field(*object, name), value);
}

int64_t GetSequence(const Message& object) {
  return object.GetReflection()->GetInt64(object, Field(object, "sequence"));
}

// The lists of a payload that hold objects.
const std::vector<const FieldDescriptor*>& ObjectLists() {
  // Built at the first call and kept until the process ends.
  static const auto* const lists = [] {
    auto* found = new std::vector<const FieldDescriptor*>;
    for (int i = 0; i < Payload::descriptor()->field_count(); ++i) {
      const FieldDescriptor* const field = Payload::descriptor()->field(i);
      // A list counts if its messages have a part_checksum. Cells lie one level deeper, within
      // document_cell_sections, so callers go through those separately.
      if (field->is_repeated() && field->message_type() != nullptr &&
          field->message_type()->FindFieldByName("part_checksum") != nullptr) {
        found->push_back(field);
      }
    }
    return found;
  }();
  return *lists;
}

void ForEachObject(
    const Payload& payload,
    const std::function<void(const FieldDescriptor* list, const Message& object)>& callback) {
  // Goes list by list in the order of the payload's fields, then by position. Save relies on two
  // passes over an unchanged payload meeting the same objects in the same order.
  const Reflection* const reflection = payload.GetReflection();
  for (const FieldDescriptor* list : ObjectLists()) {
    for (int i = 0; i < reflection->FieldSize(payload, list); ++i) {
      const Message& object = reflection->GetRepeatedMessage(payload, list, i);
      // A service refuses what has the id of another kind.
      if (PayloadList(ID::Type(GetString(object, "id"))) == list) callback(list, object);
    }
  }
}

// The object under whose checksum this one counts.
std::string RootId(const Message& object) {
  const std::string id = GetString(object, "id");
  const proto::id::Type type = ID::Type(id);
  const std::string root_id = GetString(object, "root_id");
  // A section's thread_id wins even over a root_id that it carries. For other kinds root_id comes
  // first, then the parent by type, then the object itself: a message without root_id counts under
  // its thread, a user under its own id.
  if (type == proto::id::SECTION) return GetString(object, "thread_id");
  if (!root_id.empty()) return root_id;
  switch (type) {
    case proto::id::DOCUMENT:
    case proto::id::MESSAGE:
    case proto::id::THREAD_MEMBER:
    case proto::id::INVITED_THREAD_MEMBER:
      return GetString(object, "thread_id");
    case proto::id::FOLDER_MEMBER:
    case proto::id::FOLDER_OBJECT:
    case proto::id::FOLDER_USER:
    case proto::id::INVITED_FOLDER_MEMBER:
      return GetString(object, "folder_id");
    default:
      return id;
  }
}

// The service's own business: clients only combine it. It changes with each version.
uint64_t PartChecksum(const std::string& id, int64_t sequence) {
  // The loop is 64-bit FNV-1a over the id, a slash and the sequence, such as "x/7" for version 7
  // of x.
  uint64_t hash = 14695981039346656037u;
  for (const char c : id + "/" + std::to_string(sequence)) {
    hash = (hash ^ static_cast<uint8_t>(c)) * 1099511628211u;
  }
  // Until here, two objects that go on by a version change in the same few bits, which XOR cancels.
  hash = (hash ^ hash >> 32) * 0xd6e8feb86659fd93u;
  // The shift binds tighter than the XOR, so this folds the upper half into the lower. Each of
  // these steps can be undone, so they make no two different hashes equal.
  return hash ^ hash >> 32;
}

bool HasChecksum(const Message& object) {
  switch (ID::Type(GetString(object, "id"))) {
    case proto::id::FOLDER_WORKGROUP:
    case proto::id::INVITED_COMPANY_MEMBER:
    case proto::id::ELEMENT_CONFIG:
      return false;
    case proto::id::SECTION:
      // The cast needs the id's type to agree with the message's class, which ForEachObject checks
      // before an object from a list is stored.
      return !static_cast<const Section&>(object).is_antimatter_section();
    default:
      return true;
  }
}

std::set<int> Marks(const Message& sent) {
  // The union of both lists: dirty 6 and 7 with pending 7 and 9 gives 6, 7 and 9.
  std::set<int> marks;
  for (const char* name : {"dirty", "pending"}) {
    const FieldDescriptor* const field = Field(sent, name);
    for (int i = 0; i < sent.GetReflection()->FieldSize(sent, field); ++i) {
      marks.insert(sent.GetReflection()->GetRepeatedInt32(sent, field, i));
    }
  }
  return marks;
}

// The fields that are read along with a marked one. Not the engine's table: a test is to notice
// where that lacks one.
const std::multimap<std::string, std::string> kCompanions = {
    {"syncer.Message.edit_message_bundle", "text"},
    {"syncer.Message.edit_message_bundle", "mentions"},
    {"syncer.Thread.deleted", "deletion_id"},
    {"syncer.FolderObject.deleted", "move_context"},
    {"syncer.FolderObject.deleted", "deletion_id"},
    {"syncer.Folder.remove_from_workgroup", "delete_and_archive"},
    {"syncer.User.element_preferences", "dirty_element_preferences"},
    {"syncer.Company.element_preferences", "dirty_element_preferences"},
};

// Copies over the fields that the sender changed: all where it marked none, or the id.
void Merge(const Message& sent, Message* object) {
  const Reflection* const reflection = sent.GetReflection();
  std::set<int> changed = Marks(sent);
  // The id's number is taken from Thread for all kinds, so they must number it alike. The copy
  // also drops stored fields that the sender left empty; SaveObject puts temp_id and the sequence
  // back.
  if (changed.empty() || changed.contains(Thread::kIdFieldNumber)) {
    object->CopyFrom(sent);
    return;
  }
  // Walks a second copy of the marks, as changed grows meanwhile: a companion doesn't bring in
  // companions of its own.
  for (const int mark : Marks(sent)) {
    const FieldDescriptor* const field = sent.GetDescriptor()->FindFieldByNumber(mark);
    if (field == nullptr) continue;
    const auto [begin, end] = kCompanions.equal_range(field->full_name());
    for (auto it = begin; it != end; ++it) changed.insert(Field(sent, it->second)->number());
  }
  const std::unique_ptr<Message> part(sent.New());
  part->CopyFrom(sent);
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(sent, &fields);
  for (const FieldDescriptor* field : fields) {
    if (changed.count(field->number()) == 0) reflection->ClearField(part.get(), field);
  }
  // Cleared before the merge for two reasons. A marked field that the sender left empty must
  // become empty here, and MergeFrom appends to repeated fields: a stored a, b and a sent b would
  // become a, b, b.
  for (const int number : changed) {
    const FieldDescriptor* const field = sent.GetDescriptor()->FindFieldByNumber(number);
    if (field != nullptr) reflection->ClearField(object, field);
  }
  reflection->MutableUnknownFields(part.get())->Clear();  // or they double with each edit
  object->MergeFrom(*part);
}

}  // namespace

// The server takes requests as soon as it is constructed, so whatever Handle uses must be
// constructed before it and destroyed after it.
LoopbackService::LoopbackService()
    : last_updated_usec_(timestamp()),
      server_([this](const HttpServer::Request& request, std::string* body) {
        return Handle(request, body);
      }) {}

// Stores the payload as though another client had sent it, and returns the push that tells of it.
// Unlike an upload, it isn't checked against removed roots and doesn't reach the listener. The
// checksum comes last, so that it covers what was just saved.
proto::api::SyncerResponse LoopbackService::Put(const Payload& payload) {
  const Lock lock(&mutex_);
  for (const Parcel& parcel : payload.parcels()) parcels_[{parcel.type(), parcel.key()}] = parcel;
  proto::api::SyncerResponse push;
  *push.mutable_payloads()->mutable_parcels() = payload.parcels();
  for (const std::string& id : Save(payload)) Append(id, push.mutable_payloads());
  push.set_compound_recipe3_checksum(CompoundChecksum());
  return push;
}

void LoopbackService::set_listener(Listener listener) {
  const Lock lock(&mutex_);
  listener_ = std::move(listener);
}

proto::api::SyncerResponse LoopbackService::Remove(const std::string& root_id) {
  const Lock lock(&mutex_);
  // Remembered beyond the removal, so that a later upload from a client that still has the root
  // can't bring its objects back.
  removed_root_ids_.insert(root_id);
  std::set<proto::id::Type> types;
  // Find returns ids of its own, so erasing from objects_ doesn't disturb the loop. The set leaves
  // one tombstone per type: a thread with ten sections and two messages yields three.
  for (const std::string& id : Find({root_id}, 0)) {
    types.insert(ID::Type(id));
    objects_.erase(id);
  }
  proto::api::SyncerResponse push;
  for (const proto::id::Type type : types) {
    proto::id::GroupTombstone* const tombstone = push.add_group_tombstones();
    tombstone->set_root_id(root_id);
    tombstone->set_group_id_type(type);
    tombstone->set_tombstone_type(proto::id::GroupTombstone::ALL);
  }
  push.set_compound_recipe3_checksum(CompoundChecksum());
  return push;
}

Payload LoopbackService::Contents() const {
  const Lock lock(&mutex_);
  Payload payload;
  // An empty set of roots means all of them, and every stored version is later than 0.
  for (const std::string& id : Find({}, 0)) Append(id, &payload);
  return payload;
}

std::string LoopbackService::AddBulkPayload(const Payload& payload) {
  const Lock lock(&mutex_);
  bulk_payloads_.push_back(payload.SerializePartialAsString());
  // The number is the payload's index. Payloads stay in the list, so a URL handed out earlier
  // keeps its meaning.
  return server_.url() + "/bulk/" + std::to_string(bulk_payloads_.size() - 1);
}

void LoopbackService::AddFile(const std::string& hash, const std::string& data) {
  const Lock lock(&mutex_);
  files_[hash] = data;
}

void LoopbackService::set_chunk_size(size_t chunk_size) {
  const Lock lock(&mutex_);
  // Counts objects, not bytes. FillChunk reads it anew for every chunk, so it should change
  // between downloads: going from 10 to 5 after the first chunk would send the second five again.
  chunk_size_ = chunk_size;
}

int LoopbackService::Handle(const HttpServer::Request& request, std::string* body) {
  // Held for the whole request, so requests are handled one after another and each sees a
  // consistent state, although the server calls from several threads.
  const Lock lock(&mutex_);
  const auto answer = [&](auto method) { return Call(method, request.body, body); };
  const std::string& path = request.path;
  if (path == "/2/partial" || path == "/2/zero-partial") return answer(&LoopbackService::Partial);
  if (path == "/2/save-payloads") return answer(&LoopbackService::SavePayloads);
  if (path == "/2/checksum-filter") return answer(&LoopbackService::ChecksumFilter);
  if (path == "/2/checksum") return answer(&LoopbackService::Checksum);
  if (path == "/2/backlog") return answer(&LoopbackService::Backlog);
  if (path == "/2/get-parcels") return answer(&LoopbackService::GetParcels);
  if (path == "/2/load-object" || path == "/2/get-object") {
    return answer(&LoopbackService::LoadObject);
  }
  if (path.starts_with("/bulk/")) {
    // The added zero gives stoul a digit even where nothing follows the slash. It reads decimal,
    // so "012" is 12.
    const size_t number = std::stoul("0" + path.substr(6));
    if (number >= bulk_payloads_.size()) return 404;
    *body = bulk_payloads_[number];
  }
  if (path.starts_with("/cdn/")) {
    const auto file = files_.find(path.substr(5));
    if (file == files_.end()) return 404;
    *body = file->second;
  }
  // A path that matches nothing above also ends here, with an empty body.
  return 200;
}

// Both message types are deduced from the method's signature, so a path in Handle just names its
// method.
template <typename Request, typename Response>
int LoopbackService::Call(Response (LoopbackService::*method)(const Request&),
                          const std::string& data, std::string* body) {
  Request request;
  // Missing required fields are let through; bytes that can't be parsed give 400, and the method
  // isn't called.
  if (!request.ParsePartialFromString(data)) return 400;
  *body = (this->*method)(request).SerializePartialAsString();
  return 200;
}

proto::api::SyncerResponse LoopbackService::Partial(const proto::api::PartialRequest& request) {
  proto::api::SyncerResponse response;
  // The list from Find matters for sequence 0 alone, as later chunks read the one that was kept
  // then. The result stays 0 until the last chunk.
  const int64_t updated_usec = FillChunk(request.user_action_id(), request.user_action_sequence(),
                                         Find({}, request.min_updated_usec()), &response);
  if (updated_usec != 0) {
    // Only now: a client that stops half-way must start over.
    response.mutable_payloads()->set_min_updated_usec(updated_usec);
    response.set_compound_recipe3_checksum(CompoundChecksum());
  }
  return response;
}

proto::api::SyncerResponse LoopbackService::SavePayloads(
    const proto::api::SavePayloadsRequest& request) {
  proto::api::SyncerResponse response;
  // An upload that its client gave up may arrive after the next one: its edits are in that too.
  int64_t& last_sequence = client_sequences_[request.client_sequence_id()];
  // A client starts at 0 here. After sequence 5, a 4 gets an empty answer and changes nothing,
  // while a repeated 5 is saved again; its temporary ids already have permanent ones, so nothing
  // is created twice.
  if (request.client_sequence() < last_sequence) return response;
  last_sequence = request.client_sequence();
  Payload* const saved = response.mutable_payloads();
  for (const std::string& id : Save(WithoutRemovedRoots(request.payloads()))) Append(id, saved);
  if (listener_) {
    // The push is the answer plus the compound checksum, which the uploader's own answer lacks.
    // The listener runs with mutex_ held, so other requests wait until it returns.
    proto::api::SyncerResponse push = response;
    push.set_compound_recipe3_checksum(CompoundChecksum());
    listener_(push);
  }
  return response;
}

// Compares checksums root by root. Say the base has A at 5 and B at 9, the client now sends B as
// 8, and the service has A at 5, B at 9 and C at 4: then B and C are to be synced. A root that the
// client alone knows is to be destroyed.
proto::api::SyncerResponse LoopbackService::ChecksumFilter(
    const proto::api::ChecksumRequest& request) {
  proto::api::SyncerResponse response;
  const auto base = filter_bases_.find(request.filter_base_checksum());
  const bool found = request.has_filter_base_checksum() && base != filter_bases_.end();
  response.set_filter_base_checksum_found(found);
  // A client that names a base sends only what has changed since.
  if (request.has_filter_base_checksum() && !found) return response;
  std::map<std::string, uint64_t> theirs;
  if (found) theirs = base->second;
  for (const auto& root : request.root_data()) theirs[root.root_id()] = root.checksum();

  const std::map<std::string, uint64_t> ours = RootChecksums();
  for (const auto& [id, checksum] : ours) {
    const auto their = theirs.find(id);
    if (their == theirs.end() || their->second != checksum) response.add_root_ids_to_sync(id);
  }
  for (const auto& [id, checksum] : theirs) {
    if (ours.count(id) == 0) response.add_root_ids_to_destroy(id);
  }
  response.set_compound_recipe3_checksum(CompoundChecksum());
  // One above the highest number in use, so the first entry of the map is the oldest base and is
  // dropped first. The ninth base pushes out number 1.
  const uint64_t next_base = filter_bases_.empty() ? 1 : filter_bases_.rbegin()->first + 1;
  // Keeps what the client stated, not what the service has, because the next request lists changes
  // against the client's own state.
  filter_bases_[next_base] = std::move(theirs);
  if (filter_bases_.size() > kMaxFilterBases) filter_bases_.erase(filter_bases_.begin());
  response.set_next_filter_base_checksum(next_base);
  return response;
}

proto::api::SyncerResponse LoopbackService::Checksum(const proto::api::ChecksumRequest& request) {
  proto::api::SyncerResponse response;
  std::set<std::string> root_ids;
  for (const auto& root : request.root_data()) root_ids.insert(root.root_id());
  // Find takes an empty set for all roots, so without this test a request that names none would
  // get the whole account.
  if (!root_ids.empty()) {
    for (const std::string& id : Find(root_ids, 0)) Append(id, response.mutable_payloads());
  }
  response.set_compound_recipe3_checksum(CompoundChecksum());
  return response;
}

proto::api::SyncerResponse LoopbackService::Backlog(const proto::api::BacklogRequest& request) {
  proto::api::SyncerResponse response;
  for (const std::string& id : Find({}, request.backlog_updated_usec())) {
    Append(id, response.mutable_payloads());
  }
  // Find and this time are read under one lock, so a later save gets a later time and shows up in
  // the next backlog.
  response.mutable_payloads()->set_backlog_updated_usec(last_updated_usec_);
  return response;
}

proto::api::SyncerResponse LoopbackService::GetParcels(
    const proto::api::GetParcelsRequest& request) {
  proto::api::SyncerResponse response;
  for (const Parcel& wanted : request.parcels()) {
    const auto found = parcels_.find({wanted.type(), wanted.key()});
    // Sent back without data, a parcel that doesn't exist isn't asked for again.
    *response.mutable_payloads()->add_parcels() = found != parcels_.end() ? found->second : wanted;
  }
  return response;
}

proto::api::ObjectResponse LoopbackService::LoadObject(const proto::api::ObjectRequest& request) {
  proto::api::ObjectResponse response;
  auto found = objects_.find(PermanentId(request.id()));
  if (!request.has_id()) {
    found = std::find_if(objects_.begin(), objects_.end(), [&](const auto& entry) {
      const auto* const thread = dynamic_cast<const Thread*>(entry.second.message.get());
      // Without this test, a request with neither id nor path would match a thread that has no
      // path.
      return thread != nullptr && thread->has_secret_path() &&
             thread->secret_path() == request.secret_path();
    });
  }
  if (found == objects_.end()) {
    response.mutable_error()->set_message("Not found");
    return response;
  }
  response.set_id(found->first);
  // One user action may load several objects.
  const std::string action =
      request.has_user_action_id() ? request.user_action_id() + "/" + found->first : "";
  // Sends everything under the object's root, not just the object. The returned time is dropped,
  // since one root says nothing about how far the client has caught up with the rest.
  FillChunk(action, request.user_action_sequence(), Find({found->second.root_id}, 0),
            response.mutable_syncer_response());
  return response;
}

std::vector<std::string> LoopbackService::Find(const std::set<std::string>& root_ids,
                                               int64_t after_usec) const {
  std::vector<std::tuple<bool, int64_t, std::string>> found;
  for (const auto& [id, object] : objects_) {
    // Strictly later, so a client that passes back the time it was given doesn't get the same
    // versions again.
    if (object.updated_usec > after_usec &&
        (root_ids.empty() || root_ids.count(object.root_id) > 0)) {
      // False sorts before true, so cells come after all other objects, and their thread and
      // document don't arrive in a later chunk than they do. Within each part the oldest change
      // comes first.
      found.emplace_back(object.list == nullptr, object.updated_usec, id);
    }
  }
  std::sort(found.begin(), found.end());
  std::vector<std::string> ids;
  for (auto& [is_cell, updated_usec, id] : found) ids.push_back(std::move(id));
  return ids;
}

int64_t LoopbackService::FillChunk(const std::string& action, int sequence,
                                   const std::vector<std::string>& ids,
                                   proto::api::SyncerResponse* response) {
  // Fixes the ids and the time at the start. What changes during the download has a later time, so
  // the client's next request still finds it.
  if (sequence == 0) downloads_[action] = {ids, last_updated_usec_};
  const Download& download = downloads_[action];
  // Without an action there is nothing to continue by, so all goes out at once.
  const size_t size = action.empty() ? SIZE_MAX : chunk_size_;
  // With 25 ids and size 10, sequence 2 covers 20 to 25 and is the last. The bound keeps a
  // sequence beyond the end from reading past the list.
  const size_t start = std::min(sequence * size, download.ids.size());
  // Adding size to start directly could overflow, as size may be SIZE_MAX.
  const size_t end = start + std::min(size, download.ids.size() - start);
  for (size_t i = start; i < end; ++i) {
    // Its root may have been removed since the download began.
    if (objects_.contains(download.ids[i])) Append(download.ids[i], response->mutable_payloads());
  }
  response->set_more_data(end < download.ids.size());
  if (response->more_data()) return 0;
  // Copied first, because download refers into the map entry that is erased next.
  const int64_t updated_usec = download.updated_usec;
  downloads_.erase(action);
  return updated_usec;
}

void LoopbackService::Append(const std::string& id, Payload* payload) const {
  // The id must be stored, as at throws otherwise.
  const Object& object = objects_.at(id);
  if (object.list != nullptr) {
    payload->GetReflection()->AddMessage(payload, object.list)->CopyFrom(*object.message);
    return;
  }
  // Looks at the last group only, so a group covers cells that follow one another: cells of
  // documents D, D, E, D make three groups.
  auto* const groups = payload->mutable_document_cell_sections();
  if (groups->empty() || groups->rbegin()->thread_id() != object.group.thread_id() ||
      groups->rbegin()->document_id() != object.group.document_id()) {
    *groups->Add() = object.group;
  }
  groups->rbegin()->add_cell_sections()->CopyFrom(*object.message);
}

Payload LoopbackService::WithoutRemovedRoots(const Payload& sent) const {
  Payload kept;
  ForEachObject(sent, [&](const FieldDescriptor* list, const Message& object) {
    // The sender may still use the root's temporary id, while the removed ones may be listed by
    // their permanent ids.
    if (removed_root_ids_.contains(PermanentId(RootId(object)))) return;
    kept.GetReflection()->AddMessage(&kept, list)->CopyFrom(object);
  });
  for (const auto& group : sent.document_cell_sections()) {
    if (removed_root_ids_.contains(PermanentId(group.thread_id()))) continue;
    *kept.add_document_cell_sections() = group;
  }
  // Objects and cells are all that is carried over; anything else in the upload, such as parcels,
  // is left behind.
  return kept;
}

std::vector<std::string> LoopbackService::Save(Payload payload) {
  // Must come before ids are assigned, so that the added folders get theirs along with the rest.
  AddWorkgroupFolders(&payload);
  // Messages written offline come in the order of their random ids.
  std::stable_sort(
      payload.mutable_messages()->pointer_begin(), payload.mutable_messages()->pointer_end(),
      [](const syncer::Message* a, const syncer::Message* b) {
        // A message that doesn't mark its id isn't new and counts as 0, so it goes ahead of the
        // new ones. The sort is stable, so equal ones keep their order.
        const auto sent_usec = [](const syncer::Message* message) {
          return Marks(*message).contains(syncer::Message::kIdFieldNumber) ? message->created_usec()
                                                                           : 0;
        };
        return sent_usec(a) < sent_usec(b);
      });
  // Roots first, as the ids of what lies under them begin like theirs.
  for (const bool roots : {true, false}) {
    ForEachObject(payload, [&](const FieldDescriptor*, const Message& object) {
      const std::string id = GetString(object, "id");
      const std::string root_id = RootId(object);
      if ((id == root_id) == roots) AssignId(id, root_id);
    });
  }
  std::vector<std::string> ids;
  // By now every temporary id in the lists has its permanent one, so SaveObject can replace
  // references to objects that come later in the upload.
  ForEachObject(payload, [&](const FieldDescriptor* list, const Message& object) {
    ids.push_back(SaveObject(object, list, {}));
    const bool is_sent = list->number() == Payload::kMessagesFieldNumber && !Marks(object).empty();
    if (!is_sent) Note(ids.back());
  });
  // Only now that all is there: an upload's order says nothing.
  std::set<std::string> changed_ids;
  size_t number = 0;
  ForEachObject(payload, [&](const FieldDescriptor*, const Message& object) {
    // Pairs each object with the id saved for it by counting along. Changes by the rules are
    // collected in changed_ids, because growing ids here would break the references into it.
    const std::string& id = ids[number++];
    const std::set<int> marks = Marks(object);
    if (!marks.empty()) ApplyRules(id, marks, &changed_ids);
  });
  // These got their new version in SaveObject, and callers read them after Save returns, so what
  // the rules changed goes out under that version. A second one would also list the id twice.
  for (const std::string& id : ids) changed_ids.erase(id);
  for (const std::string& id : changed_ids) {
    NextVersion(id);
    ids.push_back(id);
  }
  for (const auto& sent : payload.document_cell_sections()) {
    Payload::DocumentCellSections group = sent;
    // The bare group is stored with each cell, so that Append can rebuild the grouping.
    group.clear_cell_sections();
    ReplaceTempIds(&group);
    for (const Section& cell : sent.cell_sections()) {
      if (ID::IsCellSectionId(cell.id())) ids.push_back(SaveObject(cell, nullptr, group));
    }
  }
  return ids;
}

void LoopbackService::AddWorkgroupFolders(Payload* payload) const {
  for (const Workgroup& workgroup : payload->workgroups()) {
    const std::string& id = workgroup.folder_id();
    // Skips a folder that is permanent, was saved earlier or comes with the upload. Two workgroups
    // with the same folder add one, since the second finds the first's.
    if (!ID::IsTempId(id) || permanent_ids_.contains(id) ||
        std::any_of(payload->folders().begin(), payload->folders().end(),
                    [&](const Folder& folder) { return folder.id() == id; })) {
      continue;
    }
    Folder* const folder = payload->add_folders();
    folder->set_id(id);
    // As this is a string field holding just the id, ReplaceTempIds later turns it into the
    // permanent id as well.
    folder->set_full_path(id);
    folder->set_title(workgroup.name());
    folder->set_folder_type(proto::folders::FolderEnum::SHARED);
    folder->set_folder_class(proto::folders::FolderEnum::WORKGROUP);
    folder->set_workgroup_id(workgroup.id());
  }
}

std::string LoopbackService::SaveObject(const Message& sent, const FieldDescriptor* list,
                                        const Payload::DocumentCellSections& group) {
  const std::unique_ptr<Message> own(sent.New());
  own->CopyFrom(sent);
  ReplaceTempIds(own.get());
  const std::string id = GetString(*own, "id");

  Object& object = objects_[id];
  // Taken from sent, as are the temporary ids below: in own they are already replaced.
  int64_t sequence = GetSequence(sent);
  std::string temp_id = GetString(sent, "id");
  // An id that didn't change was permanent when sent, so the temporary one comes from the sender's
  // temp_id or else from the stored object.
  if (temp_id == id) temp_id = GetString(sent, "temp_id");
  if (object.message == nullptr) {
    object.message.reset(sent.New());
    object.message->CopyFrom(*own);
  } else {
    // The sequence must not go back: with 7 stored and 5 sent, 7 is kept and NextVersion makes it
    // 8. It is read before Merge, which may overwrite it.
    sequence = std::max(sequence, GetSequence(*object.message));
    if (temp_id.empty()) temp_id = GetString(*object.message, "temp_id");
    Merge(*own, object.message.get());
  }
  Message* const message = object.message.get();
  const Reflection* const reflection = message->GetReflection();
  // Marks say what a sender still has to upload. Kept here, they would go out to every client with
  // the object.
  reflection->ClearField(message, Field(*message, "dirty"));
  reflection->ClearField(message, Field(*message, "pending"));
  reflection->SetInt64(message, Field(*message, "sequence"), sequence);
  SetString("id", id, message);
  if (!temp_id.empty()) SetString("temp_id", temp_id, message);
  object.list = list;
  object.group = group;
  // Read after the merge, when ids are permanent, because Find, Remove and the checksums compare
  // by it. A cell takes its group's thread.
  object.root_id = list == nullptr ? group.thread_id() : RootId(*message);
  if (list != nullptr) SetString("root_id", object.root_id, message);
  NextVersion(id);
  return id;
}

void LoopbackService::NextVersion(const std::string& id) {
  Object& object = objects_.at(id);
  Message* const message = object.message.get();
  const Reflection* const reflection = message->GetReflection();
  // Bounded so that adding 1 can't overflow: the highest sequence stays where it is.
  const int64_t sequence = std::min(GetSequence(*message), INT64_MAX - 1) + 1;
  reflection->SetInt64(message, Field(*message, "sequence"), sequence);
  reflection->SetUInt64(message, Field(*message, "part_checksum"), PartChecksum(id, sequence));
  // Each version gets a time of its own even if the clock stands still or goes back: after 100,
  // three saves at clock 100 get 101, 102 and 103. Find depends on this.
  object.updated_usec = last_updated_usec_ = std::max(timestamp(), last_updated_usec_ + 1);
}

void LoopbackService::AssignId(const std::string& id, const std::string& root_id) {
  // An id is assigned once, so later uploads that still use the temporary one reach the same
  // object.
  if (!ID::IsTempId(id) || permanent_ids_.count(id) > 0) return;
  std::string related = PermanentId(root_id);
  // A root has no parent to take letters from. "temp:A:xyz123" gives "xyzA"; other temporary ids
  // give nothing.
  if (root_id == id) related = id.starts_with("temp:A:") ? id.substr(7, 3) + "A" : "";
  // What isn't of this form is dropped. That includes a root that has no permanent id yet, as the
  // fourth character of "temp:" is 'p'.
  if (related.size() < 4 || (related[3] != 'A' && related[3] != '9')) related.clear();
  std::string& permanent_id = permanent_ids_[id];
  do {
    permanent_id = ID::NewId(ID::Type(id), related);
  } while (objects_.count(permanent_id) > 0);
}

std::string LoopbackService::PermanentId(const std::string& id) const {
  // A cell's id is made of its row's and its column's. Each half is looked up by itself, so a
  // permanent half stays as it is.
  if (ID::HasTempCellSectionPrefix(id) && id.find(';') != std::string::npos) {
    return "s:" + PermanentId(ID::GetRowId(id)) + ";" + PermanentId(ID::GetColId(id));
  }
  const auto found = permanent_ids_.find(id);
  // An unknown string comes back unchanged, which lets ReplaceTempIds pass any text through here.
  return found == permanent_ids_.end() ? id : found->second;
}

void LoopbackService::ReplaceTempIds(Message* message) const {
  const Reflection* const reflection = message->GetReflection();
  std::vector<const FieldDescriptor*> fields;
  // Lists the set fields, so MutableMessage below doesn't create empty messages. Strings at any
  // depth are replaced if they are an id as a whole; an id within a longer text stays.
  reflection->ListFields(*message, &fields);
  for (const FieldDescriptor* field : fields) {
    const int count = field->is_repeated() ? reflection->FieldSize(*message, field) : 1;
    for (int i = 0; i < count; ++i) {
      if (field->type() == FieldDescriptor::TYPE_MESSAGE) {
        ReplaceTempIds(field->is_repeated() ? reflection->MutableRepeatedMessage(message, field, i)
                                            : reflection->MutableMessage(message, field));
      } else if (field->type() != FieldDescriptor::TYPE_STRING) {
        // All elements of a field have one type, so the first settles it for the rest.
        break;
      } else if (field->is_repeated()) {
        reflection->SetRepeatedString(
            message, field, i, PermanentId(reflection->GetRepeatedString(*message, field, i)));
      } else {
        reflection->SetString(message, field, PermanentId(reflection->GetString(*message, field)));
      }
    }
  }
}

std::map<std::string, uint64_t> LoopbackService::RootChecksums() const {
  std::map<std::string, uint64_t> checksums;
  for (const auto& [id, object] : objects_) {
    // A root whose objects all lack a checksum gets no entry, so ChecksumFilter doesn't offer it
    // for syncing.
    if (!HasChecksum(*object.message)) continue;
    // A new entry starts at 0, and XOR makes the order irrelevant: parts 6 and 3 give 5 either
    // way.
    checksums[object.root_id] ^= object.message->GetReflection()->GetUInt64(
        *object.message, Field(*object.message, "part_checksum"));
  }
  return checksums;
}

uint64_t LoopbackService::CompoundChecksum() const {
  uint64_t compound = 0;
  // Amounts to the XOR of all counted parts, whatever their roots. An empty account gives 0.
  for (const auto& [id, checksum] : RootChecksums()) compound ^= checksum;
  return compound;
}

}  // namespace syncer::testing
