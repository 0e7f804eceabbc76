#ifndef SYNCER_APP_HANDLERS_COMMON_FIND_OR_ADD_H_
#define SYNCER_APP_HANDLERS_COMMON_FIND_OR_ADD_H_

#include <google/protobuf/repeated_field.h>

#include <algorithm>

namespace syncer {

// The first entry of a record's list that matches, or else a new one at its end.
template <typename Entry, typename Matches>
Entry* FindOrAdd(google::protobuf::RepeatedPtrField<Entry>* entries, const Matches& matches) {
  const auto found = std::find_if(entries->begin(), entries->end(), matches);
  return found != entries->end() ? &*found : entries->Add();
}

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_FIND_OR_ADD_H_
