/*
 * Keeps track of local edits on stored objects of any message type, working through protobuf
 * reflection and field numbers that the types share. Marks move from dirty to pending when a
 * request takes them, and back to dirty or away once its outcome is known. When a newer copy of an
 * object arrives, the still dirty fields are laid over it, along with fields that were edited
 * under another field's mark.
 */
#include "syncer/core/store/field_marks.h"

#include <google/protobuf/message.h>
#include <google/protobuf/reflection.h>

#include <memory>
#include <set>
#include <vector>

#include "syncer.pb.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

constexpr int kId = 1;
constexpr int kDeleted = 3;
constexpr int kDirty = 4;
constexpr int kPending = 5;
constexpr int kFirstClientField = 200;

// Null when the type has no field of that number. The shared numbers above are used without a
// check, so an object passed in here must have those fields.
const FieldDescriptor* Field(const Object& object, int number) {
  return object.GetDescriptor()->FindFieldByNumber(number);
}

// The set sorts the marks and drops duplicates, which the repeated field itself may hold.
std::set<int32_t> Marks(const Object& object, int number) {
  const auto marks =
      object.GetReflection()->GetRepeatedFieldRef<int32_t>(object, Field(object, number));
  return {marks.begin(), marks.end()};
}

// A field that is edited under the mark of another, and that the service reads along with it.
struct Companion {
  // A function rather than the descriptor itself, so the table can be constant and nothing is
  // looked up before first use.
  const google::protobuf::Descriptor* (*kind)();
  int mark;
  int field;
};

constexpr Companion kCompanions[] = {
    {Message::descriptor, Message::kEditMessageBundleFieldNumber, Message::kTextFieldNumber},
    {Message::descriptor, Message::kEditMessageBundleFieldNumber, Message::kMentionsFieldNumber},
    {Thread::descriptor, kDeleted, Thread::kDeletionIdFieldNumber},
    {FolderObject::descriptor, kDeleted, FolderObject::kMoveContextFieldNumber},
    {FolderObject::descriptor, kDeleted, FolderObject::kDeletionIdFieldNumber},
    {Folder::descriptor, Folder::kRemoveFromWorkgroupFieldNumber,
     Folder::kDeleteAndArchiveFieldNumber},
    {User::descriptor, User::kElementPreferencesFieldNumber,
     User::kDirtyElementPreferencesFieldNumber},
    {Company::descriptor, Company::kElementPreferencesFieldNumber,
     Company::kDirtyElementPreferencesFieldNumber},
};

std::set<int32_t> EditedFields(const Object& object) {
  std::set<int32_t> fields = Marks(object, kDirty);
  for (const Companion& companion : kCompanions) {
    // Descriptors are compared by address, which works because a generated type has a single one.
    if (companion.kind() == object.GetDescriptor() && fields.contains(companion.mark)) {
      fields.insert(companion.field);
    }
  }
  // Its mark says that the object is new, not that the id was edited.
  fields.erase(kId);
  return fields;
}

// Afterwards the second list holds the marks of both, in order, and the first is empty.
void MoveMarks(Object* object, int from, int to) {
  // Both lists are read before either is cleared. Moving 6, 3 onto 3, 4 leaves 3, 4, 6.
  std::set<int32_t> marks = Marks(*object, from);
  marks.merge(Marks(*object, to));
  const google::protobuf::Reflection* const reflection = object->GetReflection();
  reflection->ClearField(object, Field(*object, from));
  reflection->ClearField(object, Field(*object, to));
  for (const int32_t mark : marks) reflection->AddInt32(object, Field(*object, to), mark);
}

}  // namespace

void ClearClientFields(Object* object) {
  std::vector<const FieldDescriptor*> fields;
  // Lists just the fields that are set, and collects them first so that clearing doesn't disturb
  // the walk.
  object->GetReflection()->ListFields(*object, &fields);
  for (const FieldDescriptor* field : fields) {
    if (field->number() >= kFirstClientField) object->GetReflection()->ClearField(object, field);
  }
}

void MarkDirtyFieldsPending(Object* object) { MoveMarks(object, kDirty, kPending); }

bool MarkPendingFieldsDirty(Object* object) {
  if (Marks(*object, kPending).empty()) return false;
  MoveMarks(object, kPending, kDirty);
  return true;
}

void ClearPendingFields(Object* object) {
  object->GetReflection()->ClearField(object, Field(*object, kPending));
}

void MarkUnsent(Object* object) {
  // The id's mark is added before the move because the move removes duplicates: dirty 1 with
  // pending 6 becomes 1, 1 and then 1, 6.
  object->GetReflection()->AddInt32(object, Field(*object, kDirty), kId);
  MoveMarks(object, kPending, kDirty);
}

// Both objects must be of the same type. Say the edited copy has field 6 = "B" and dirty 6, and
// the object has field 6 = "A" and field 7 = "C": the result has "B", "C" and the mark 6.
void KeepDirtyFields(const Object& edited, Object* object) {
  const google::protobuf::Reflection* const reflection = object->GetReflection();
  const std::unique_ptr<Object> edits(edited.New());
  edits->CopyFrom(edited);
  const std::set<int32_t> dirty = EditedFields(edited);
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(edited, &fields);
  for (const FieldDescriptor* field : fields) {
    // The dirty list itself is kept, so the marks travel with the values. The id isn't among the
    // edited fields, so the object's own id wins.
    if (field->number() == kDirty || dirty.contains(field->number())) continue;
    reflection->ClearField(edits.get(), field);
  }
  reflection->MutableUnknownFields(edits.get())->Clear();
  // Goes by the marks, not by the fields set in the copy: a field that was edited to empty must
  // vanish from the object too. Clearing also keeps the merge from overwriting an edit or
  // appending to an edited list.
  for (const int32_t number : dirty) {
    const FieldDescriptor* const field = Field(*object, number);
    // A mark may carry a number that this type doesn't define; there is nothing to clear then.
    if (field != nullptr) reflection->ClearField(object, field);
  }
  edits->MergeFrom(*object);
  // The copy's pending marks went in the loop above; these are the ones the merge brought from the
  // object.
  ClearPendingFields(edits.get());
  reflection->Swap(object, edits.get());
}

void MarkDeleted(Object* object) {
  // Sets the flag alone and adds no dirty mark.
  object->GetReflection()->SetBool(object, Field(*object, kDeleted), true);
}

}  // namespace syncer
