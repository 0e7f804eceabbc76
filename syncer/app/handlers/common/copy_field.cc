/*
 * Tests and copies message fields that are picked by number at run time, through protobuf
 * reflection. Each number is looked up in its own message's descriptor, so the two messages may be
 * of different types. The source field alone decides which accessors run, so the target must match
 * it in type and in being a list or not.
 */
#include "syncer/app/handlers/common/copy_field.h"

#include <google/protobuf/message.h>
#include <google/protobuf/reflection.h>

#include "syncer/core/base/log.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// Null for a number that the message type lacks; the callers use the result unchecked.
const FieldDescriptor* Field(const Object& message, int number) {
  return message.GetDescriptor()->FindFieldByNumber(number);
}

template <typename Value>
void CopyList(const Object& from, const FieldDescriptor* source, Object* to,
              const FieldDescriptor* target) {
  to->GetReflection()
      ->GetMutableRepeatedFieldRef<Value>(to, target)
      .CopyFrom(from.GetReflection()->GetRepeatedFieldRef<Value>(from, source));
}

}  // namespace

bool HasField(const Object& message, int number) {
  const FieldDescriptor* const field = Field(message, number);
  // Reflection's own HasField may not be asked about a list.
  return field->is_repeated() ? message.GetReflection()->FieldSize(message, field) > 0
                              : message.GetReflection()->HasField(message, field);
}

void CopyField(const Object& from, int from_number, Object* to, int to_number) {
  const FieldDescriptor* const source = Field(from, from_number);
  const FieldDescriptor* const target = Field(*to, to_number);
  const google::protobuf::Reflection& read = *from.GetReflection();
  const google::protobuf::Reflection& write = *to->GetReflection();
  // Copying an unset field sets the target to the default value, so test HasField first where
  // unset must stay unset.
  switch (source->cpp_type()) {
    case FieldDescriptor::CPPTYPE_BOOL:
      return write.SetBool(to, target, read.GetBool(from, source));
    case FieldDescriptor::CPPTYPE_INT32:
      return write.SetInt32(to, target, read.GetInt32(from, source));
    case FieldDescriptor::CPPTYPE_INT64:
      return write.SetInt64(to, target, read.GetInt64(from, source));
    case FieldDescriptor::CPPTYPE_STRING:
      if (source->is_repeated()) return CopyList<std::string>(from, source, to, target);
      return write.SetString(to, target, read.GetString(from, source));
    default:
      // Lists are handled for strings and messages only.
      CHECK(source->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE);
      if (source->is_repeated()) return CopyList<Object>(from, source, to, target);
      return write.MutableMessage(to, target)->CopyFrom(read.GetMessage(from, source));
  }
}

}  // namespace syncer
