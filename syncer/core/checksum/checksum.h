#ifndef SYNCER_CORE_CHECKSUM_CHECKSUM_H_
#define SYNCER_CORE_CHECKSUM_CHECKSUM_H_

#include <leveldb/status.h>

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "id.pb.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/base/object.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf
namespace leveldb {
class DB;
class WriteBatch;
}  // namespace leveldb
namespace proto::api {
class ChecksumRequest;
class ObjectRequest;
class RootData;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

class CellChunk;
class CellChunk_Row;
class Changes;
class NetworkDelegate;
class Storage;
class Type;

// Proves that the replica is whole. Every object comes with a checksum that the service worked out;
// they are folded by XOR into one value for each type under a root, and one for each root, as the
// service does, so that the two sides find what differs without sending it.
//
// What takes a batch reads the database, not the batch: write one batch before folding the next
// object into the same root. The store's write lock serialises all that changes the tree.
class Checksum {
 public:
  explicit Checksum(leveldb::DB* db);

  void set_delegate(NetworkDelegate* delegate) { delegate_ = delegate; }

  // Folds a stored object, or a spreadsheet row, in. False when a value could not be read: the
  // batch must not be written then.
  bool Update(leveldb::WriteBatch* batch, const Type& type, const Object& object);
  bool UpdateCellChunk(leveldb::WriteBatch* batch, const CellChunk& chunk);

  // Takes an object out. Not found when the service never confirmed it: it must then stay stored.
  leveldb::Status Tombstone(leveldb::WriteBatch* batch, const Type& type, const Object& object);
  // Takes the next hundred rows or so of the root out; more tells whether others remain.
  leveldb::Status TombstoneCellChunks(leveldb::WriteBatch* batch, const std::string& root_id,
                                      std::set<std::string>* row_ids, bool* more);

  // A root is checksummed once it has matched the service: its content is known to be complete.
  bool MarkRootIdChecksummed(const std::string& root_id);
  void MarkRootIdChecksummed(const std::string& root_id, leveldb::WriteBatch* batch);
  bool IsRootIdChecksummed(const std::string& root_id) const;
  void LoadChecksummedRootIds();
  // All roots matched: those that had changed are checksummed now.
  bool PromoteFreshRootIds(Changes* changes);

  // Whether the thread was ever opened in the editor.
  bool IsRootIdOpened(const std::string& id) const;
  bool MarkRootIdOpened(const std::string& id);

  // Every root but those of guests and those that the service destroyed.
  void ForEachRootChecksum(
      const std::function<void(const std::string& root_id, uint64_t hash)>& visit) const;
  void AddDestroyedRootIds(const google::protobuf::RepeatedPtrField<std::string>& root_ids);
  void RemoveDestroyedRootIds(const google::protobuf::RepeatedPtrField<std::string>& root_ids);

  void FillChecksumRequest(proto::api::ChecksumRequest* request) const;
  // For the roots that the response asks to sync.
  void FillPartialChecksumRequest(proto::api::ChecksumRequest* request,
                                  const proto::api::SyncerResponse& response) const;
  void FillObjectRequest(const std::string& id, proto::api::ObjectRequest* request) const;

  // 0 where there is none.
  uint64_t GetRootChecksum(const std::string& root_id) const;
  uint64_t CombinedRootChecksum() const;
  void GetObjectChecksums(const google::protobuf::RepeatedPtrField<std::string>& ids,
                          std::map<std::string, uint64_t>* hashes) const;

  // Applies the marks that the service keeps on a root's groups.
  bool UpdateGroupMarkers(const proto::api::RootData& update, Changes* changes);
  // Writes a root's values anew from the given checksums of its objects and rows.
  bool ApplyObjectChecksums(const std::string& root_id, std::set<proto::id::Type> types,
                            const std::map<std::string, uint64_t>& objects,
                            const std::map<std::string, uint64_t>& rows,
                            bool clear_marker_sequences, Changes* changes);

  // Works all values out again from what is stored and logs each difference; true when all
  // was read and there is none. combined, which may be null, gets the XOR of the roots that were
  // found.
  bool Verify(Storage* storage, uint64_t* combined, std::string id_prefix) const;

 private:
  bool UpdateGroupChecksum(leveldb::WriteBatch* batch, const std::string& root_id,
                           proto::id::Type group, uint64_t delta, int64_t sequence,
                           bool mark_for_resync);

  leveldb::DB* const db_;
  mutable Mutex destroyed_root_ids_mutex_;
  std::set<std::string> destroyed_root_ids_;
  mutable Mutex checksummed_root_ids_mutex_;
  std::set<std::string> checksummed_root_ids_;
  NetworkDelegate* delegate_ = nullptr;
};

// Stands for "send this object again": no checksum of the service's ever equals it, in effect.
inline constexpr uint64_t kResyncChecksum = 666;

// A few kinds of objects have no checksum, neither here nor at the service.
bool HasChecksum(proto::id::Type type);

// What a spreadsheet row adds to the checksums: the cells that only this replica knows add nothing.
struct RowSum {
  uint64_t checksum = 0;
  int64_t sequence = 0;  // the highest of the cells'
};
RowSum SumRow(const CellChunk_Row& row);

}  // namespace syncer

#endif  // SYNCER_CORE_CHECKSUM_CHECKSUM_H_
