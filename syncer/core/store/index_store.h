#ifndef SYNCER_CORE_STORE_INDEX_STORE_H_
#define SYNCER_CORE_STORE_INDEX_STORE_H_

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace leveldb {
class DB;
class WriteBatch;
}  // namespace leveldb

namespace syncer {

class Changes;

// Puts an entry of a sorted list into the batch, or deletes it, and records the change. To remove
// an entry, name the sort value that it was written with.
void WriteIndexEntry(leveldb::WriteBatch* batch, Changes* changes, const std::string& index_id,
                     const std::string& object_id, const std::string& sort_value, bool remove);

enum class ListEnd { kFirst, kLast };

// The sorted lists of object ids through which objects are found: the messages of a thread, the
// members of a folder. The type strategies write the entries in the batch that stores the object.
class IndexStore {
 public:
  explicit IndexStore(leveldb::DB* db) : db_(db) {}

  leveldb::DB* db() const { return db_; }

  bool HasEntries(const std::string& index_id) const;
  // Visits the ids from one end, until visit returns false. False when the list could not be read.
  bool Walk(const std::string& index_id, ListEnd from,
            const std::function<bool(const std::string& id)>& visit) const;
  // Both append, in list order.
  void ReadIds(const std::string& index_id, std::vector<std::string>* ids) const;
  // Pairs of an object's id and its encoded sort value.
  void ReadEntries(const std::string& index_id,
                   std::vector<std::pair<std::string, std::string>>* entries) const;

  // Moves the lists of a parent whose temporary id was replaced; the families are those of
  // list_names.h. False when some could not be read.
  bool MoveChildEntries(leveldb::WriteBatch* batch, const std::string& old_parent_id,
                        const std::string& new_parent_id, const std::vector<const char*>& families,
                        Changes* changes) const;

  // False when some entries could not be read.
  bool DeletePrefix(leveldb::WriteBatch* batch, const std::string& prefix) const;
  bool DeleteAll(leveldb::WriteBatch* batch) const { return DeletePrefix(batch, ""); }

 private:
  leveldb::DB* const db_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_INDEX_STORE_H_
