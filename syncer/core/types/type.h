#ifndef SYNCER_CORE_TYPES_TYPE_H_
#define SYNCER_CORE_TYPES_TYPE_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "id.pb.h"
#include "syncer/core/base/object.h"

namespace google::protobuf {
class FieldDescriptor;
}
namespace leveldb {
class WriteBatch;
}

namespace syncer {

class Changes;
class Checksum;
class IndexStore;
class LocalIndexes;
class Payload;
class Storage;

// All that depends on an object's kind. The store itself only moves messages under keys; a strategy
// reads the header fields of its kind, makes its messages, and has the hooks that keep everything
// derived from objects in step with them. Strategies hold no state.
class Type {
 public:
  virtual ~Type() = default;

  // The header fields. These read by field number; the known types read their own class.
  virtual std::string id(const Object& object) const;
  virtual int64_t sequence(const Object& object) const;
  virtual bool deleted(const Object& object) const;
  virtual std::string temp_id(const Object& object) const;
  virtual std::string root_id(const Object& object) const;
  virtual uint64_t part_checksum(const Object& object) const;
  virtual uint64_t modality(const Object& object) const;
  virtual bool is_guest(const Object& object) const;
  // Whether any field has an edit that no request has carried yet, or that is on its way.
  virtual bool dirty(const Object& object) const;
  virtual bool pending(const Object& object) const;

  virtual proto::id::Type type() const = 0;
  // Null where no message class belongs to the type.
  virtual std::unique_ptr<Object> NewMessage() const;

  // Puts the object's entries of the stored lists into the batch, or deletes them.
  virtual void UpdateIndexes(leveldb::WriteBatch* batch, IndexStore* index_store,
                             const std::string& user_id, const Object& object, bool remove,
                             Changes* changes) const;
  // Asks for the parcels that the object refers to, or lets go of them.
  virtual void UpdateParcels(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                             bool remove, Changes* changes) const;
  // The object's temporary id was replaced: moves its child lists, repoints its unsent children.
  // False when some could not be read: they would be left behind under the old id.
  virtual bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                              const std::string& old_id, const std::string& new_id,
                              Changes* changes) const;
  // Follows a write in memory.
  virtual void UpdateLocalIndexes(const Object& object, Storage* storage,
                                  LocalIndexes* local_indexes, Changes* changes) const;
  // Builds the type's lists in memory again. The change set may be null.
  virtual void ReloadIndexes(Storage* storage, LocalIndexes* local_indexes, Changes* changes) const;
  // Fills memory at start-up from the loaded objects, or from the store.
  virtual void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                                 const Payload& loaded) const;
  // Reports the lists that hold the object.
  virtual void AddChangedIndexes(const Object& object, Changes* changes) const;
  // False when they could not be read.
  virtual bool UpdateChecksums(leveldb::WriteBatch* batch, const Object& object,
                               Checksum* checksum) const;
  // Makes the next comparison with the service fail for this object, so that it is sent again.
  virtual void MarkForResync(Object* object) const;

  static std::unique_ptr<Type> Get(proto::id::Type type);
  static std::unique_ptr<Type> Get(const leveldb::Slice& id);
  // By the object's own id, field 1.
  static std::unique_ptr<Type> Get(const Object& object);
  // Every valid type up to 81, in ascending order, also those that no stored object has.
  static void ForEach(const std::function<void(const Type&)>& visit);
};

// Whether an object may be stored under the id: the id names a type that has a key, and the object
// is of that type's class. What comes from outside can put an object into the wrong list.
bool FitsId(const leveldb::Slice& id, const Object& object);

void SetId(const std::string& id, Object* object);

// Visits the payload's objects, list by list, until visit returns false; returns whether it never
// did.
using ObjectVisitor =
    std::function<bool(const std::string& id, const Type& type, const Object& object)>;
bool ForEachObject(const Payload& payload, const ObjectVisitor& visit);

// The payload's list for objects of the type. Null where there is none.
const google::protobuf::FieldDescriptor* PayloadList(proto::id::Type type);

// Appends an empty object to the payload's list for the id's type. Null where there is none.
Object* AddObjectForId(Payload* payload, const leveldb::Slice& id);

}  // namespace syncer

#endif  // SYNCER_CORE_TYPES_TYPE_H_
