#ifndef SYNCER_CORE_CHECKSUM_CHECKSUM_GROUPS_H_
#define SYNCER_CORE_CHECKSUM_CHECKSUM_GROUPS_H_

#include <leveldb/db.h>

#include <functional>
#include <string>

#include "id.pb.h"
#include "syncer.pb.h"

// A group is a root's objects of one type. Its record holds their checksum and the service's marks.
namespace syncer {

// Visits the root's groups of known types, in key order. The status tells whether it saw all.
leveldb::Status ScanGroups(
    leveldb::DB* db, const leveldb::ReadOptions& options, const std::string& root_id,
    const std::function<void(proto::id::Type type, const ChecksumValue& group)>& visit);

// Without its marks the service looks at the whole group again.
void ClearGroupMarkers(ChecksumValue* group);

}  // namespace syncer

#endif  // SYNCER_CORE_CHECKSUM_CHECKSUM_GROUPS_H_
