// The database's side of the sync protocol: fills the requests and applies the answers.

#include <map>
#include <set>
#include <string>

#include "api.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/saturated.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// The position up to which this replica has its inbox. While it is empty the database counts as
// empty, see Empty.
constexpr char kMinUpdated[] = "min_updated_usec";
constexpr char kCompoundChecksum[] = "compound_recipe3_checksum";

// In seconds. Pruning happens only when an answer arrives, so an entry can stay longer than its
// lifetime.
constexpr int64_t kRootChecksumLifetimeSec = 300;
constexpr int64_t kRootChecksumPruneSec = 60;

}  // namespace

// The order matters: removals and rebuilt checksums first, then the objects, then the comparison
// with the service's root checksums, and the positions last. If removals or objects fail, the
// positions stay as they were, so the next request starts from the old ones.
bool Database::ApplySyncerResponse(const proto::api::SyncerResponse& response, Changes* changes,
                                   Source_Type source) {
  // A root named in both lists ends up as not destroyed, because the removal from the destroyed
  // ones comes second.
  checksum_->AddDestroyedRootIds(response.root_ids_to_destroy());
  checksum_->RemoveDestroyedRootIds(response.root_ids_to_sync());

  const Payload& payload = response.payloads();
  // Zero means that the answer brought no checksum; the one stored before stays.
  if (response.compound_recipe3_checksum() != 0) {
    preferences_->Set(kCompoundChecksum, std::to_string(response.compound_recipe3_checksum()));
  }
  if (!payload.sessions().empty() || !payload.presence_updates().empty()) {
    presence_->ApplyPayload(payload.sessions(), payload.presence_updates(), changes);
  }
  if (payload.has_rollout_state()) {
    preferences_->SetRolloutState(payload.rollout_state(), changes);
  }

  storage_->Tombstone(response.group_tombstones(), changes);
  for (const auto& rebuild : response.rebuild_checksums_for_root()) {
    storage_->mutex()->LetWaiterIn();
    storage_->RebuildChecksumsForRoot(rebuild, changes);
  }
  // Tombstones and rebuilt checksums report a failed write only through changes. It is read here,
  // before the objects are written, since UpdateFromNetwork returns its own result.
  const bool removed = !changes->leveldb_write_error();
  RememberRootChecksums(response);
  const bool updated = storage_->UpdateFromNetwork(payload, changes);

  // Must come after the update, because the local checksums are compared as they are with the new
  // objects. Roots of other kinds are remembered above but not marked here.
  for (const auto& root : response.root_checksums()) {
    if (ID::Type(root.id()) == proto::id::THREAD) {
      MarkChecksummedIfEqual(root.id(), root.recipe3_root_checksum());
    }
  }
  for (const Thread& thread : payload.threads()) {
    MarkChecksummedIfEqual(thread.id(), thread.recipe3_root_checksum());
  }

  // A position tells the service what this replica has: it must not run ahead of the objects.
  if (!removed || !updated) return false;
  if (payload.has_backlog_updated_usec()) {
    preferences_->Set(kBacklogUpdated, std::to_string(payload.backlog_updated_usec()));
  }
  // Only an inbox request may set the first position: other answers hold no whole inbox.
  if (payload.has_min_updated_usec() &&
      (source == Source::PARTIAL || !preferences_->Get(kMinUpdated).empty())) {
    preferences_->Set(kMinUpdated, std::to_string(payload.min_updated_usec()));
  }

  bool marked = true;
  const Lock lock(storage_->mutex());
  for (const proto::api::RootData& update : response.group_marker_updates()) {
    // The call stands before the &&, so one that fails doesn't keep the remaining updates from
    // being applied.
    marked = checksum_->UpdateGroupMarkers(update, changes) && marked;
  }
  return marked;
}

// Keeps the service's latest checksum for each root, for RootIdIsChecksummed to compare with.
// mutex_ guards the map and the time of the last prune.
void Database::RememberRootChecksums(const proto::api::SyncerResponse& response) {
  // timestamp() counts microseconds: 90,000,000 becomes 90.
  const int64_t now = timestamp() / 1000000;
  const Lock lock(&mutex_);
  for (const auto& root : response.root_checksums()) {
    root_checksums_[root.id()] = {root.recipe3_root_checksum(), now};
  }
  // At 1000, a last prune at 940 is 60 seconds old and nothing happens; one at 939 lets the prune
  // run. It then keeps an entry received at 700, exactly 300 seconds old, and drops one from 699.
  if (now - last_root_checksum_prune_ <= kRootChecksumPruneSec) return;
  last_root_checksum_prune_ = now;
  std::erase_if(root_checksums_, [&](const auto& root) {
    return now - root.second.received_sec > kRootChecksumLifetimeSec;
  });
}

// Zero stands for no checksum from the service and must not match a local zero. The cheap tests
// come first, so a root that is already marked isn't compared again. A difference leaves the mark
// as it is.
void Database::MarkChecksummedIfEqual(const std::string& root_id, uint64_t service_checksum) {
  if (service_checksum != 0 && !checksum_->IsRootIdChecksummed(root_id) &&
      checksum_->GetRootChecksum(root_id) == service_checksum) {
    checksum_->MarkRootIdChecksummed(root_id);
  }
}

// sent must be the request that this response answers. The positions are left alone here; only
// ApplySyncerResponse moves them.
bool Database::ApplySavePayloadsResponse(const proto::api::SavePayloadsRequest& sent,
                                         const proto::api::SyncerResponse& response,
                                         Changes* changes) {
  if (response.payloads().has_rollout_state()) {
    preferences_->SetRolloutState(response.payloads().rollout_state(), changes);
  }
  return storage_->UpdateFromSavePayloads(sent.payloads(), response.payloads(), changes);
}

// Claims the dirty objects and adds the secret path of each thread they touch. After false the
// request may be partly filled and must not be sent.
bool Database::FillSavePayloadsRequest(proto::api::SavePayloadsRequest* request, Changes* changes) {
  Payload* const payload = request->mutable_payloads();
  std::string client_id;
  int64_t sequence = 0;
  if (!storage_->ClaimDirtyObjects(payload, &client_id, &sequence, changes)) return false;
  request->set_compress_request(true);
  request->set_client_sequence_id(client_id);
  request->set_client_sequence(sequence);

  // A thread that was reached by a link needs it for access.
  std::set<std::string> thread_ids;
  // The set gives a thread one secret path however many of its objects are sent. Ids of other
  // kinds are dropped.
  const auto add = [&](const std::string& id) {
    if (ID::Type(id) == proto::id::THREAD) thread_ids.insert(id);
  };
  ForEachObject(*payload, [&](const std::string&, const Type& type, const Object& object) {
    add(type.root_id(object));
    return true;
  });
  // Threads can also be reached in ways that the roots above don't show: a cell names its thread
  // in thread_id, and a folder object may hold a thread.
  for (const auto& cells : payload->document_cell_sections()) add(cells.thread_id());
  for (const FolderObject& folder_object : payload->folder_objects()) {
    if (folder_object.object_type() == proto::folders::FolderObjectEnum::THREAD) {
      add(folder_object.object_id());
    }
  }
  for (const std::string& thread_id : thread_ids) {
    Thread thread;
    if (ReadFailed(storage_->ReadStatus(thread_id, &thread))) {
      // Without access the service would refuse the edits, and what it refuses is dropped.
      LOG(ERROR) << "SYNCER Cannot read the secret path of " << thread_id;
      // The objects were claimed above; giving them back lets a later request send them.
      storage_->RestorePendingObjects();
      return false;
    }
    if (!thread.has_secret_path()) continue;
    auto* secret_path = request->add_secret_paths();
    secret_path->set_thread_id(thread.id());
    secret_path->set_secret_path(thread.secret_path());
  }
  return true;
}

void Database::FillPartialRequest(proto::api::PartialRequest* request) const {
  if (const auto position = Position(kMinUpdated)) request->set_min_updated_usec(*position);
  request->set_use_recipe3(true);
}

void Database::FillBacklogRequest(proto::api::BacklogRequest* request) const {
  request->set_use_element_index(true);
  if (const auto position = Position(kBacklogUpdated)) {
    request->set_backlog_updated_usec(*position);
  }
}

// Gives no value when the preference holds no number. The callers then leave the field unset,
// which differs from sending a position of 0.
std::optional<int64_t> Database::Position(const std::string& preference) const {
  return ParseDecimal(preferences_->Get(preference));
}

// Finds the secret path in two steps, from the message to its thread. If either can't be read, the
// request goes out without the path.
void Database::FillRestoreVersionRequest(proto::api::RestoreVersionRequest* request,
                                         const std::string& message_id) const {
  if (const auto position = Position(kMinUpdated)) request->set_min_updated_usec(*position);
  request->set_message_id(message_id);
  request->set_revert_to_previous(true);
  syncer::Message message;
  Thread thread;
  if (storage_->Read(message_id, &message, false) &&
      storage_->Read(message.thread_id(), &thread, false) && thread.has_secret_path()) {
    request->set_secret_path(thread.secret_path());
  }
}

void Database::FillChecksumRequest(proto::api::ChecksumRequest* request) const {
  checksum_->FillChecksumRequest(request);
}

// Takes the roots from the response, then adds to each what its load state knows: the elements
// asked about and the user action. A state whose root isn't in the request is passed over.
void Database::FillSyncRootsChecksumRequest(
    proto::api::ChecksumRequest* request, const proto::api::SyncerResponse& response,
    const google::protobuf::RepeatedPtrField<proto::api::LoadObjectState>& states) const {
  checksum_->FillPartialChecksumRequest(request, response);
  // Points at the request's own entries, so what is set through the map lands in the request.
  std::map<std::string, proto::api::RootData*> roots;
  for (proto::api::RootData& root : *request->mutable_root_data()) roots[root.root_id()] = &root;
  for (const proto::api::LoadObjectState& state : states) {
    const auto root = roots.find(state.id());
    if (root == roots.end()) continue;
    FillElementData(state.id(), state.challenge_ids(), root->second->mutable_element_data());
    root->second->set_user_action_id(state.user_action_id());
    // One past the last sequence, 4 becoming 5; at the type's maximum it stays there instead of
    // wrapping around.
    root->second->set_user_action_sequence(SaturatedAdd(state.user_action_sequence(), 1));
  }
}

void Database::FillInteractiveChecksumRequest(proto::api::ChecksumRequest* request,
                                              const leveldb::Slice& root_id) const {
  // A made-up response that names a single root, so that the same code can fill the request as for
  // a real answer.
  proto::api::SyncerResponse response;
  response.add_root_ids_to_sync(root_id.ToString());
  checksum_->FillPartialChecksumRequest(request, response);
  request->set_interactive_request(true);
  Thread thread;
  if (ID::Type(root_id) == proto::id::THREAD && storage_->Read(root_id, &thread, false) &&
      thread.has_secret_path()) {
    request->set_secret_path(thread.secret_path());
  }
}

// Cells are kept inside chunks, not as objects of their own, so their checksums are gathered apart
// from the others. An id found in neither place gets no element in out.
void Database::FillElementData(
    const std::string& object_id,
    const google::protobuf::RepeatedPtrField<std::string>& element_ids,
    google::protobuf::RepeatedPtrField<proto::api::ElementData>* out) const {
  const auto add = [&](const std::string& id, uint64_t part_checksum) {
    proto::api::ElementData* element = out->Add();
    element->set_id(id);
    element->set_part_checksum(part_checksum);
  };
  std::map<std::string, uint64_t> checksums;
  checksum_->GetObjectChecksums(element_ids, &checksums);
  for (const auto& [id, part_checksum] : checksums) add(id, part_checksum);

  std::map<std::string, std::set<std::string>> cells_by_row;
  // Grouping by row means one chunk read per row: "s:R;A" and "s:R;B" both go under R and are
  // found in the same chunk.
  for (const std::string& id : element_ids) {
    if (ID::IsCellSectionId(id)) cells_by_row[ID::GetRowId(id)].insert(id);
  }
  for (const auto& [row_id, cell_ids] : cells_by_row) {
    CellChunk chunk;
    if (!storage_->ReadCellChunk(&chunk, false, object_id, row_id)) continue;
    for (const CellChunk_Row& row : chunk.rows()) {
      for (const CellChunk_Cell& cell : row.cells()) {
        const Section& section = cell.cell_section();
        if (cell_ids.count(section.id()) > 0) add(section.id(), section.part_checksum());
      }
    }
  }
}

// With no stored checksum the service's side counts as 0, so any local checksum other than 0 is a
// difference.
bool Database::ChecksumsDiffer() const {
  const std::string stored = preferences_->Get(kCompoundChecksum);
  return ParseUnsignedDecimal(stored).value_or(0) != checksum_->CombinedRootChecksum();
}

// Compares afresh with the checksum from a recent answer, unlike IsRootIdChecksummed, which asks
// for the mark. A root that no remembered answer named gives false.
bool Database::RootIdIsChecksummed(const std::string& root_id) const {
  uint64_t service_checksum = 0;
  {
    // The lock covers only the look at the map and is released before the local checksum is
    // fetched.
    const Lock lock(&mutex_);
    const auto root = root_checksums_.find(root_id);
    if (root == root_checksums_.end()) return false;
    service_checksum = root->second.checksum;
  }
  return checksum_->GetRootChecksum(root_id) == service_checksum;
}

uint64_t Database::CombinedRootChecksum() const { return checksum_->CombinedRootChecksum(); }

bool Database::IsRootIdChecksummed(const std::string& root_id) const {
  return checksum_->IsRootIdChecksummed(root_id);
}

bool Database::MarkRootIdChecksummed(const std::string& root_id) {
  return checksum_->MarkRootIdChecksummed(root_id);
}

bool Database::VerifyChecksums(uint64_t* combined, std::string id_prefix) const {
  return checksum_->Verify(storage_.get(), combined, std::move(id_prefix));
}

// Read returns no value when it fails, and that doesn't equal "". A database whose position can't
// be read is therefore not taken for an empty one.
bool Database::Empty() const { return preferences_->Read(kMinUpdated) == ""; }

}  // namespace syncer
