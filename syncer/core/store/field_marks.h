#ifndef SYNCER_CORE_STORE_FIELD_MARKS_H_
#define SYNCER_CORE_STORE_FIELD_MARKS_H_

#include "syncer/core/base/object.h"

// Every stored message marks its edited fields by number: "dirty" holds those that no request has
// carried yet, "pending" those whose request hasn't been answered. Fields from 200 on are what the
// client derives for itself; they are never sent.
namespace syncer {

void ClearClientFields(Object* object);
void MarkDirtyFieldsPending(Object* object);
// False when nothing was pending.
bool MarkPendingFieldsDirty(Object* object);
void ClearPendingFields(Object* object);
// Marks an object that was made here as if no request had carried it yet.
void MarkUnsent(Object* object);

// Gives the object the dirty fields of an edited copy, and their marks. Some marks stand for more
// than their field: that of a message's edit also for its text. Nothing of it is pending then.
void KeepDirtyFields(const Object& edited, Object* object);

void MarkDeleted(Object* object);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_FIELD_MARKS_H_
