#ifndef SYNCER_CORE_FIELD_MARKS_H_
#define SYNCER_CORE_FIELD_MARKS_H_

#include "syncer/core/object.h"

// Every stored message marks its edited fields by number: "dirty" holds those that no request has
// carried yet, "pending" those whose request hasn't been answered. Fields from 200 on are what the
// client derives for itself; they are never sent.
namespace syncer {

void ClearClientFields(Object* object);
void MarkDirtyFieldsPending(Object* object);
// False when nothing was pending.
bool MarkPendingFieldsDirty(Object* object);

}  // namespace syncer

#endif  // SYNCER_CORE_FIELD_MARKS_H_
