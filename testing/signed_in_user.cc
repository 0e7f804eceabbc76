/*
 * Plays one user against a loopback service, through the handler calls and database steps that the
 * engine offers. Push goes from the service to the replica and Upload from the replica to the
 * service. The loads end in Call, with Changes of their own.
 */
#include "testing/signed_in_user.h"

#include <cctype>

#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {

// LoadData becomes LOAD_DATA: a capital gets an underscore before it unless it comes first. A run
// of capitals is split letter by letter as well.
calls::Handler HandlerNumber(const google::protobuf::Descriptor& messages) {
  std::string name;
  for (const char c : messages.name()) {
    if (std::isupper(c) && !name.empty()) name += '_';
    name += static_cast<char>(std::toupper(c));
  }
  calls::Handler number{};
  CHECK(calls::Handler_Parse(name, &number));
  return number;
}

// The account has to be in the service before UpdateInbox asks for it. TakeMetrics then drops what
// starting up recorded, so a test sees just its own.
SignedInUser::SignedInUser() {
  service.Put(SignedInAccount());
  CHECK(engine.application->UpdateInbox(false));
  TakeMetrics();
}

void SignedInUser::Push(const std::string& payload) {
  CHECK(engine.application->UpdateFromNetwork(service.Put(FromText<Payload>(ids.Expand(payload))),
                                              Source::LISTEN));
}

// The tenth upload that still finds something fails the check, so changes that never run out can't
// keep the test going forever.
void SignedInUser::Upload() {
  for (int uploads = 1; UploadWhile([] {}); ++uploads) CHECK(uploads < 10);
}

// The request is filled and answered before meanwhile runs, so what that changes isn't in this
// upload. The answer is then applied with the same request and upload that were filled.
bool SignedInUser::UploadWhile(const std::function<void()>& meanwhile) {
  proto::api::SavePayloadsRequest request;
  Changes upload(Changes::kServiceAnswer);
  if (!engine.database->FillSavePayloadsRequest(&request, &upload)) return false;
  proto::api::SyncerResponse response;
  CHECK(engine.api->SavePayloads(request, &response, nullptr));
  meanwhile();
  CHECK(engine.database->ApplySavePayloadsResponse(request, response, &upload));
  return true;
}

LoadData::Response SignedInUser::Load(const std::string& request) const {
  return Load(FromText<LoadData::Request>(ids.Expand(request)));
}

LoadData::Response SignedInUser::Load(const LoadData::Request& request) const {
  calls::LoadData::Request call;
  *call.mutable_load_data_request() = request;
  Changes none(Changes::kLocalStep);
  const auto response = Call<calls::LoadData>(call, &none);
  CHECK(response && response->has_load_data_response());
  return response->load_data_response();
}

void SignedInUser::LoadInto(const std::string& id, Object* record) const {
  LoadData::Request request;
  request.add_object_ids(id);
  const LoadData::Response response = Load(request);
  const google::protobuf::FieldDescriptor* const list = PayloadList(ID::Type(id));
  // The list is chosen by the id's type, and CopyFrom needs the same message type on both sides.
  // One id was asked for, so its record is at index 0.
  CHECK(list != nullptr && list->message_type() == record->GetDescriptor());
  record->CopyFrom(Payload::GetReflection()->GetRepeatedMessage(response.objects(), list, 0));
}

std::vector<std::string> SignedInUser::LoadedIds(const std::string& list_id) const {
  LoadData::Request request;
  request.add_index_ids(list_id);
  const LoadData::Response response = Load(request);
  std::vector<std::string> listed;
  for (const auto& index : response.indexes()) {
    for (const auto& entry : index.entries()) listed.push_back(entry.object_id());
  }
  return listed;
}

std::vector<std::string> SignedInUser::TakeMetrics() {
  proto::api::RecordMetricsRequest request;
  engine.application->metrics()->TakeRequest(&request);
  std::vector<std::string> lines;
  for (const auto& metric : request.metrics()) {
    std::string& line = lines.emplace_back(metric.name());
    for (const auto& argument : metric.arguments())
      line += " " + argument.name() + "=" + argument.value();
  }
  return lines;
}

}  // namespace syncer::testing
