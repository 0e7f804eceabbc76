#ifndef WHOLE_SYSTEM_CONTENTS_H_
#define WHOLE_SYSTEM_CONTENTS_H_

#include <functional>
#include <map>
#include <set>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/base/object.h"

namespace leveldb {
class DB;
}

// What a replica, a window or the service holds, in forms that can be compared.
namespace syncer::testing {

using Ids = std::set<std::string>;
// Objects or lists in text form, by id or name.
using Texts = std::map<std::string, std::string>;

std::string IdOf(const Object& object);
std::string RootOf(const Object& object);

// The objects, then the cells, which are given their thread's id.
void ForEachRecord(const Payload& payload, const std::function<void(const Object&)>& visit);

// All objects and cells on a replica's disk.
Payload ReadReplica(leveldb::DB* db);

// A line or two for each that differs; empty where none does.
std::string Difference(const Texts& actual, const Texts& expected);

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_CONTENTS_H_
