#include "testing/signed_in_user.h"

#include <cctype>

#include "syncer/app/metrics.h"

namespace syncer::testing {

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

SignedInUser::SignedInUser() {
  service.Put(SignedInAccount());
  CHECK(engine.application->UpdateInbox(false));
  TakeMetrics();
}

void SignedInUser::Push(const std::string& payload) {
  CHECK(engine.application->UpdateFromNetwork(service.Put(FromText<Payload>(ids.Expand(payload))),
                                              Source::LISTEN));
}

void SignedInUser::Upload() {
  for (int uploads = 0;; ++uploads) {
    CHECK(uploads < 10);
    proto::api::SavePayloadsRequest request;
    Changes upload(Changes::kServiceAnswer);
    if (!engine.database->FillSavePayloadsRequest(&request, &upload)) return;
    proto::api::SyncerResponse response;
    CHECK(engine.api->SavePayloads(request, &response, nullptr));
    CHECK(engine.database->ApplySavePayloadsResponse(request, response, &upload));
  }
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
