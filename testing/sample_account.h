#ifndef TESTING_SAMPLE_ACCOUNT_H_
#define TESTING_SAMPLE_ACCOUNT_H_

#include "syncer.pb.h"
#include "syncer/core/base/object.h"

namespace syncer::testing {

// Where objects were made: from the service they come with permanent ids and checksums, here they
// get temporary ids and are wholly unsent.
enum class Origin { kService, kHere };

// A number of objects, in twenties, as people have them: a document with ten sections and a few
// messages, in a folder, and somebody to share it with.
Payload SampleAccount(int objects, Origin origin);

// Marks every field of the object's own, as an edit that sets them all.
void MarkAllFields(Object* object);
void MarkAllObjects(Payload* payload);

}  // namespace syncer::testing

#endif  // TESTING_SAMPLE_ACCOUNT_H_
