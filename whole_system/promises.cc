/*
 * Checks that the service ends up with what its users were told was saved. Note and NoteWritten
 * collect edits with their success, NoteArrival collects the values and real ids that reach the
 * service, and Broken weighs both against the service's contents. Edits and arrivals are used up
 * by each such check, while the values found are remembered for the next one. A check therefore
 * has to wait until the successful edits have arrived.
 */
#include "whole_system/promises.h"

#include <google/protobuf/reflection.h>
#include <google/protobuf/text_format.h>

#include <algorithm>

#include "syncer/core/base/id.h"
#include "syncer/core/store/temp_ids.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {
namespace {

using google::protobuf::FieldDescriptor;

// NoteWritten takes these from new records only; later edits to them count only if Note is called
// for them.
const Ids kTypedFields = {"title", "text", "content"};
const Ids kOtherFields = {
    "deleted",     "deletion_id",  "position",  "parents",   "personal",
    "thread_id",   "document_id",  "folder_id", "parent_id", "object_id",
    "folder_type", "inaccessible", "user_id",   "level",     "remove_from_workgroup",
};

std::vector<const FieldDescriptor*> WatchedFields(const Object& object) {
  std::vector<const FieldDescriptor*> fields;
  for (const Ids* names : {&kTypedFields, &kOtherFields}) {
    for (const std::string& name : *names) {
      const FieldDescriptor* const field = object.GetDescriptor()->FindFieldByName(name);
      if (field != nullptr) fields.push_back(field);
    }
  }
  return fields;
}

std::string ValueOf(const Object& object, int number) {
  const FieldDescriptor* const field = object.GetDescriptor()->FindFieldByNumber(number);
  std::string text;
  google::protobuf::TextFormat::PrintFieldValueToString(object, field, -1, &text);
  // Nested messages print over several lines; without the breaks each value stays on one line of
  // the report.
  std::erase(text, '\n');
  return field->name() + ": " + text;
}

bool IsMarked(const Object& object, int number) {
  // The field "dirty" lists the numbers of the fields that were changed. A type without it must
  // not get here.
  const auto marks = object.GetReflection()->GetRepeatedFieldRef<int32_t>(
      object, object.GetDescriptor()->FindFieldByName("dirty"));
  return std::find(marks.begin(), marks.end(), number) != marks.end();
}

std::string Join(const std::set<std::string>& values) {
  std::string text;
  for (const std::string& value : values) text += (text.empty() ? "" : " or ") + value;
  return text;
}

}  // namespace

void Promises::Note(const std::string& user, const Object& edited, int field, bool succeeded) {
  std::unique_ptr<Object> copy(edited.New());
  copy->CopyFrom(edited);
  const std::lock_guard lock(mutex_);
  edits_.push_back({user, std::move(copy), field, succeeded});
}

void Promises::NoteWritten(const std::string& user, const Payload& written, bool succeeded) {
  ForEachRecord(written, [&](const Object& object) {
    std::unique_lock lock(mutex_);
    // New only once: the id must be marked and not seen before, so a repeated write of the record
    // does not promise all its fields again.
    const bool is_new =
        IsMarked(object, Thread::kIdFieldNumber) && made_ids_.insert(IdOf(object)).second;
    // Note takes the same mutex, so holding it any longer would deadlock.
    lock.unlock();
    for (const FieldDescriptor* field : WatchedFields(object)) {
      // A change of deletion_id is marked under the number of the deleted field.
      const int mark =
          field->name() == "deletion_id" ? Thread::kDeletedFieldNumber : field->number();
      if (is_new || (IsMarked(object, mark) && !kTypedFields.contains(field->name()))) {
        Note(user, object, field->number(), succeeded);
      }
    }
  });
}

void Promises::NoteArrival(const Payload& saved) {
  const std::lock_guard lock(mutex_);
  ForEachRecord(saved, [&](const Object& object) {
    const std::string id = IdOf(object);
    const std::string temp_id = Type::Get(object)->temp_id(object);
    if (!temp_id.empty()) real_ids_[temp_id] = id;
    for (const FieldDescriptor* field : WatchedFields(object)) {
      // Every value is kept, not just the last: one that another user soon overwrote has still
      // arrived.
      arrived_[{id, field->number()}].insert(ValueOf(object, field->number()));
    }
  });
}

std::string Promises::RealId(const std::string& id) const {
  if (ID::IsCellSectionId(id)) {
    // The row and the column may be replaced separately: if only a has become x, "s:a;b" turns
    // into "s:x;b". The caller holds the mutex.
    return "s:" + RealId(ID::GetRowId(id)) + ";" + RealId(ID::GetColId(id));
  }
  const auto found = real_ids_.find(id);
  return found != real_ids_.end() ? found->second : id;
}

Ids Promises::WithTempIds(Ids root_ids) const {
  const std::lock_guard lock(mutex_);
  for (const auto& [temp_id, real_id] : real_ids_) {
    // Records that still name a root by its temporary id are then matched too.
    if (root_ids.contains(real_id)) root_ids.insert(temp_id);
  }
  return root_ids;
}

// By field and user.
std::map<Promises::Field, std::map<std::string, Promises::Outcome>> Promises::TakeOutcomes() {
  std::map<Field, std::map<std::string, Outcome>> outcomes;
  for (const Edit& edit : std::exchange(edits_, {})) {
    // Ids are resolved only now, since an edit may have been noted before its real id arrived.
    const Field field(RealId(IdOf(*edit.object)), edit.field);
    known_[field].root_id = RealId(RootOf(*edit.object));
    for (const std::string& id : NamedTempIds(*edit.object)) {
      // Ids inside the value are replaced before it is printed, or it would never equal the
      // service's text.
      ReplaceNamedId(id, RealId(id), edit.object.get());
    }
    Outcome& outcome = outcomes[field][edit.user];
    // A success outdates the user's earlier values, while a later failure may still have taken
    // effect. After a failed A, a successful B and a failed C, the values are B and C, and
    // promised stays true.
    if (edit.succeeded) outcome = {{}, true};
    outcome.values.insert(ValueOf(*edit.object, edit.field));
  }
  return outcomes;
}

std::string Promises::Broken(const Payload& at_service, const Ids& lost_root_ids) {
  std::map<Field, std::string> values;
  ForEachRecord(at_service, [&](const Object& object) {
    for (const FieldDescriptor* field : WatchedFields(object)) {
      values[{IdOf(object), field->number()}] = ValueOf(object, field->number());
    }
  });
  const std::lock_guard lock(mutex_);
  auto outcomes = TakeOutcomes();
  // Root ids were resolved in TakeOutcomes, so the lost ones are matched by their real ids.
  std::erase_if(known_,
                [&](const auto& one) { return lost_root_ids.contains(one.second.root_id); });
  std::string lines;
  for (auto& [field, known] : known_) {
    std::set<std::string> allowed;
    bool promised = false;
    for (const auto& [user, outcome] : outcomes[field]) {
      allowed.insert(outcome.values.begin(), outcome.values.end());
      if (!outcome.promised) continue;
      promised = true;
      // Each user's promise is checked alone: if two users saved different values, both must have
      // arrived, though only one can remain.
      if (std::ranges::find_first_of(outcome.values, arrived_[field]) == outcome.values.end()) {
        lines += "\n" + field.first + " never got " + user + "'s " + Join(outcome.values);
      }
    }
    const bool is_certain = promised || !known.values.empty();
    // With X known and only a failed edit to Y, both X and Y are allowed; after a successful edit
    // to Y, X no longer is. Without any edit the value must still be X.
    if (!promised) allowed.merge(known.values);
    const auto value = values.find(field);
    if (value == values.end()) {
      // A record whose edits all failed and that was never seen at the service may be absent.
      if (is_certain) lines += "\n" + field.first + " is lost, with " + Join(allowed);
      continue;
    }
    if (is_certain && !allowed.contains(value->second)) {
      lines += "\n" + field.first + " has " + value->second + ", not " + Join(allowed);
    }
    // What the service holds now is the starting point of the next check, even if it was just
    // reported as wrong.
    known.values = {value->second};
  }
  arrived_.clear();
  return lines;
}

}  // namespace syncer::testing
