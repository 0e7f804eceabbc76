#ifndef SYNCER_CORE_STORE_TEMP_IDS_H_
#define SYNCER_CORE_STORE_TEMP_IDS_H_

#include <set>
#include <string>

#include "syncer/core/base/object.h"

// A record names an object wherever one of its texts, at any depth, is that object's id. A
// temporary id is random, so no table of fields is needed to know it. Only `temp_id` names nothing:
// it tells what an object was once called.
namespace syncer {

std::set<std::string> NamedTempIds(const Object& record);

// Returns whether the record named the temporary id.
bool ReplaceNamedId(const std::string& temp_id, const std::string& real_id, Object* record);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_TEMP_IDS_H_
