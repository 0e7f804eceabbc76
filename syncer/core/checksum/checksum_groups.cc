/*
 * Walks the group records stored under one root and hands each to a callback, taking the type from
 * the key and the checksum, sequence and marks from the value.
 */
#include "syncer/core/checksum/checksum_groups.h"

#include "syncer/core/base/id.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"

namespace syncer {

leveldb::Status ScanGroups(
    leveldb::DB* db, const leveldb::ReadOptions& options, const std::string& root_id,
    const std::function<void(proto::id::Type type, const ChecksumValue& group)>& visit) {
  const std::string prefix = GroupChecksumKeyPrefix(root_id);
  return ScanPrefix(
      db, options, prefix, [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
        // A key that does not end in a decimal number becomes -1 and is passed over like an
        // unknown type; the scan goes on after it.
        const int64_t type = ParseDecimal(rest).value_or(-1);
        if (type >= 0 && type < ID::kNoType && proto::id::Type_IsValid(static_cast<int>(type))) {
          ChecksumValue group;
          ParseRecord(prefix + rest.ToString(), value, &group);
          visit(static_cast<proto::id::Type>(type), group);
        }
        return true;
      });
}

void ClearGroupMarkers(ChecksumValue* group) {
  group->clear_load_object_marker_sequence();
  group->clear_checksum_marker_sequence();
  group->clear_load_object_metadata_index();
  group->clear_checksum_metadata_index();
}

}  // namespace syncer
