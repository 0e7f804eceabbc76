#ifndef WHOLE_SYSTEM_PROMISES_H_
#define WHOLE_SYSTEM_PROMISES_H_

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "whole_system/contents.h"

namespace syncer::testing {

// What windows were told is saved, field by field. Each user's last edit of a field must reach the
// service, and one of these must stay; a field that nobody edits stays as it is. A call that failed
// may have written a part: its values may be there, but need not. Any thread may use it.
class Promises {
 public:
  // The user set the field to what the object has there. The object also tells its id and root,
  // which may be temporary.
  void Note(const std::string& user, const Object& edited, int field, bool succeeded);
  // What the call's update says that it wrote: the records that it made, and what it marked in
  // others. But no text: that must be what the user typed, whatever the engine says.
  void NoteWritten(const std::string& user, const Payload& written, bool succeeded);

  // The service has stored these.
  void NoteArrival(const Payload& saved);

  // Once all is uploaded: a line for each promise that was broken.
  std::string Broken(const Payload& at_service, const Ids& lost_root_ids);

  // The roots with the temporary ids that they had: a replica may never have heard of the real one.
  Ids WithTempIds(Ids root_ids) const;

 private:
  using Field = std::pair<std::string, int>;  // an object's id, and the number

  struct Edit {
    std::string user;
    std::unique_ptr<Object> object;
    int field;
    bool succeeded;
  };

  // What one user's edits may have left in a field.
  struct Outcome {
    std::set<std::string> values;
    bool promised = false;
  };

  // A field that was ever edited.
  struct Known {
    std::string root_id;
    std::set<std::string> values;  // one, as of the last check; none before the first
  };

  std::string RealId(const std::string& id) const;
  std::map<Field, std::map<std::string, Outcome>> TakeOutcomes();

  mutable std::mutex mutex_;
  std::vector<Edit> edits_;                         // since the last check, in order
  std::map<Field, std::set<std::string>> arrived_;  // since the last check
  std::map<Field, Known> known_;
  Ids made_ids_;
  std::map<std::string, std::string> real_ids_;  // by temporary id
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_PROMISES_H_
