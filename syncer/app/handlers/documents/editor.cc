// What the document editor hands in, and what it keeps in case something goes wrong.

#include "rollouts.pb.h"
#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/database.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

// Appends all stored records of the type that belong to the thread. There is no list for it, so it
// reads them all. False when it could not.
template <typename Record>
bool AppendRecordsOfThread(const Storage& storage, proto::id::Type type,
                           const std::string& thread_id,
                           google::protobuf::RepeatedPtrField<Record>* records) {
  const leveldb::Status status =
      storage.ReadType(type, [&](const leveldb::Slice&, const Object& object) {
        const Record& record = static_cast<const Record&>(object);
        if (record.thread_id() == thread_id) *records->Add() = record;
      });
  return status.ok();
}

}  // namespace

bool Handlers::UpdateFromEditor(const calls::UpdateFromEditor::Request& request,
                                calls::UpdateFromEditor::Response*, Changes* changes) {
  proto::rollouts::RolloutState rollouts;
  database_->preferences()->GetRolloutState(&rollouts);
  // The list must not move to the document's real id, or change, between here and the write.
  LocalEdit edit(database_, changes);
  std::vector<std::string> section_ids;
  if (rollouts.syncer_position_path_update())
    section_ids = edit.Ids(lists::kSectionsOfDocument + edit.RealId(request.document_id()));
  return edit.ok() && database_->storage()->UpdateFromEditor(
                          request.thread_id(), request.document_id(), request.document_data(),
                          changes, section_ids, rollouts);
}

bool Handlers::GetEditorDiagnosticReport(const calls::GetEditorDiagnosticReport::Request& request,
                                         calls::GetEditorDiagnosticReport::Response* response,
                                         Changes*) {
  const std::optional<Thread> thread = ReplicaReader(database_).Get<Thread>(request.thread_id());
  if (!thread) return false;
  Payload report;
  *report.add_threads() = *thread;
  const auto append = [&](proto::id::Type type, auto* records) {
    return AppendRecordsOfThread(*database_->storage(), type, thread->id(), records);
  };
  return append(proto::id::THREAD_MEMBER, report.mutable_thread_members()) &&
         append(proto::id::INVITED_THREAD_MEMBER, report.mutable_invited_thread_members()) &&
         append(proto::id::DOCUMENT, report.mutable_documents()) &&
         append(proto::id::MESSAGE, report.mutable_messages()) &&
         append(proto::id::SECTION, report.mutable_sections()) &&
         report.SerializePartialToPbLiteString(response->mutable_report());
}

bool Handlers::RecordEditorLoad(const calls::RecordEditorLoad::Request& request,
                                calls::RecordEditorLoad::Response*, Changes*) {
  const std::string& thread_id = request.thread_id();
  if (ID::IsTempId(thread_id) || ID::Type(thread_id) != proto::id::THREAD) {
    LOG(ERROR) << "Bad thread: " << thread_id;
    return false;
  }
  Checksum* const checksum = database_->checksum();
  if (checksum->IsRootIdOpened(thread_id)) return true;
  checksum->MarkRootIdOpened(thread_id);  // where it fails, the metric only comes once more
  metrics_->Record(checksum->IsRootIdChecksummed(thread_id) ? "first_open_available"
                                                            : "first_open_unavailable");
  return true;
}

bool Handlers::SaveLocalDocumentSnapshot(const calls::SaveLocalDocumentSnapshot::Request& request,
                                         calls::SaveLocalDocumentSnapshot::Response*,
                                         Changes* changes) {
  LocalDocumentSnapshot snapshot;
  *snapshot.mutable_document_data() = request.document_data();
  snapshot.set_dom(request.dom());
  return database_->storage()->SaveLocalDocumentSnapshot(
      request.document_id(), snapshot, std::to_string(request.snapshot_ms()), changes);
}

bool Handlers::GetLocalDocumentSnapshots(const calls::GetLocalDocumentSnapshots::Request& request,
                                         calls::GetLocalDocumentSnapshots::Response* response,
                                         Changes*) {
  return database_->storage()->LoadLocalDocumentSnapshots(request.document_id(),
                                                          response->mutable_snapshots());
}

}  // namespace syncer
