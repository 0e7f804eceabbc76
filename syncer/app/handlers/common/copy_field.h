#ifndef SYNCER_APP_HANDLERS_COMMON_COPY_FIELD_H_
#define SYNCER_APP_HANDLERS_COMMON_COPY_FIELD_H_

#include "syncer/core/base/object.h"

// For the tables that lead from a request's fields to another message's. Pass generated constants.
namespace syncer {

// Whether the field is set; for a list, whether it has entries.
bool HasField(const Object& message, int number);

// Replaces a field by one of the same type. Not for enums: reflection would set aside the numbers
// that it doesn't know, where the generated setters keep them.
void CopyField(const Object& from, int from_number, Object* to, int to_number);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_COPY_FIELD_H_
