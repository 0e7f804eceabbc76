#ifndef TESTING_SIGNED_IN_USER_H_
#define TESTING_SIGNED_IN_USER_H_

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "syncer/app/handlers/handlers.h"
#include "syncer/core/store/changes.h"
#include "testing/from_text.h"
#include "testing/service/loopback_service.h"
#include "testing/signed_in_account.h"
#include "testing/test_engine.h"

namespace syncer::testing {

// The number of the handler that a message of handlers.proto is named after.
calls::Handler HandlerNumber(const google::protobuf::Descriptor& messages);

// A user whose engine has synced SignedInAccount, and who calls its handlers as a window does. No
// loop runs. Texts are in protobuf's text format, and may name ids as $name.
class SignedInUser {
 public:
  SignedInUser();

  // Call<calls::Pin>("object_id: $chat pinned: true"). Nothing where the handler fails.
  template <typename Messages>
  std::optional<typename Messages::Response> Call(const std::string& request) {
    changes = Changes(Changes::kLocalStep);
    return Call<Messages>(FromText<typename Messages::Request>(ids.Expand(request)), &changes);
  }

  // The same, for several threads at once.
  template <typename Messages>
  std::optional<typename Messages::Response> Call(const typename Messages::Request& request,
                                                  Changes* call_changes) const {
    std::string request_text;
    CHECK(request.SerializePartialToPbLiteString(&request_text));
    std::string response_text;
    if (!engine.application->handlers()->Call(HandlerNumber(*Messages::descriptor()), request_text,
                                              &response_text, call_changes, true)) {
      return std::nullopt;
    }
    typename Messages::Response response;
    CHECK(response.ParsePartialFromPbLiteString(response_text));
    return response;
  }

  // The service stores the Payload, and pushes it.
  void Push(const std::string& payload);
  // Uploads until nothing is left.
  void Upload();
  // One upload, whose answer comes only after the user has done more. False where nothing waits.
  [[nodiscard]] bool UploadWhile(const std::function<void()>& meanwhile);

  // What the replica has under a name, following temporary ids. It must be there.
  template <typename Record>
  Record Stored(const std::string& name) {
    return StoredById<Record>(ids[name]);
  }
  template <typename Record>
  Record StoredById(const std::string& id) const {
    Record record;
    CHECK(engine.database->LoadObject(id, &record, true));
    return record;
  }
  // The records of a list.
  template <typename Record>
  std::vector<Record> Listed(const std::string& list_id) const {
    std::vector<Record> records;
    for (const std::string& id : engine.database.Ids(list_id))
      records.push_back(StoredById<Record>(id));
    return records;
  }

  // The answer to a data load: Load("bulk_loads { type: THREAD arg0: $chat }"). The loads leave the
  // changes of the last call alone.
  LoadData::Response Load(const std::string& request) const;
  LoadData::Response Load(const LoadData::Request& request) const;
  // What a window gets for an object: a record without fields where it isn't stored.
  template <typename Record>
  Record Loaded(const std::string& name) {
    return LoadedById<Record>(ids[name]);
  }
  template <typename Record>
  Record LoadedById(const std::string& id) const {
    Record record;
    LoadInto(id, &record);
    return record;
  }
  // What a window gets for a list. A document's sections are refused, and so come as none, until
  // its thread is checksummed.
  std::vector<std::string> LoadedIds(const std::string& list_id) const;
  template <typename Record>
  std::vector<Record> LoadedList(const std::string& list_id) const {
    std::vector<Record> records;
    for (const std::string& id : LoadedIds(list_id)) records.push_back(LoadedById<Record>(id));
    return records;
  }

  // What was recorded since it was last asked, each as "name key=value key=value".
  std::vector<std::string> TakeMetrics();

  NamedIds ids;
  LoopbackService service;
  TestEngine engine{&service};
  Changes changes{Changes::kLocalStep};  // of the last call

 private:
  // The id must be of the record's kind.
  void LoadInto(const std::string& id, Object* record) const;
};

}  // namespace syncer::testing

#endif  // TESTING_SIGNED_IN_USER_H_
