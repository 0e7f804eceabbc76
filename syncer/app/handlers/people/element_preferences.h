#ifndef SYNCER_APP_HANDLERS_PEOPLE_ELEMENT_PREFERENCES_H_
#define SYNCER_APP_HANDLERS_PEOPLE_ELEMENT_PREFERENCES_H_

#include "elements-common.pb.h"

namespace syncer {

// Merges one element's preferences into a user's or a company's: an empty value deletes its key.
// The keys that it names are appended to dirty, by which the service knows what to take.
void MergeElementPreferences(
    const proto::elements::ElementPreferences& update,
    google::protobuf::RepeatedPtrField<proto::elements::ElementPreferences>* all,
    google::protobuf::RepeatedPtrField<proto::elements::DirtyElementPreference>* dirty);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_PEOPLE_ELEMENT_PREFERENCES_H_
