#ifndef TESTING_RANDOM_USER_H_
#define TESTING_RANDOM_USER_H_

#include <map>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "id.pb.h"
#include "syncer/app/delegate.h"
#include "syncer/core/base/object.h"
#include "testing/test_database.h"

namespace syncer::testing {

// Edits a replica at random, in the way of the user interface's handlers: reads
// what is stored, changes a few fields, marks them and writes. Each text that
// it writes is new.
class RandomUser {
 public:
  // What it makes is named after it. The host hears what each edit changed.
  RandomUser(std::string name, TestDatabase* database, Delegate* host)
      : name_(std::move(name)), db_(database), host_(host) {}

  // The seed decides; the choice among objects also depends on what is there.
  void Edit(unsigned seed);

  // The user interface starts anew. Until then it may not have heard which real
  // ids replaced the temporary ones of what it made.
  void Restart() { made_.clear(); }

  // What was last written to each field, by object and field number, since the
  // last call. An object goes by the name that it has everywhere: see NameOf.
  using Edits = std::map<std::pair<std::string, int>, std::string>;
  Edits TakeEdits() { return std::exchange(edits_, {}); }

  // The temporary id under which the object was made, also after it got its
  // real id.
  static std::string NameOf(const Object& object);
  static std::string FieldText(const Object& object, int field);

 private:
  struct Change {
    Object* object;
    std::vector<int> fields;
    bool is_new = false;
  };
  void Write(const std::vector<Change>& changes);

  int Draw(int count) { return static_cast<int>(random_() % count); }
  std::string Text() const { return name_ + std::to_string(step_); }
  // An id of this step's own.
  std::string NewId(proto::id::Type type, const std::string& root = "");
  // The object's id as the user interface knows it.
  std::string KnownId(const Object& object);

  // Any stored object of the type; false where there is none.
  template <typename Kind>
  bool Pick(proto::id::Type type, Kind* object);

  void AddDocument();
  void EditThread();
  void SendMessage();
  void EditMessage();
  void FileThread();
  void EditFolderObject();
  void EditDocument();
  void AddSection(const std::vector<Section>& sections, const std::string& root,
                  DocumentData* edit);
  void AddTable(const std::string& root, DocumentData* edit);
  void EditCell(const std::vector<Section>& sections, DocumentData* edit);

  const std::string name_;
  TestDatabase* const db_;
  Delegate* const host_;
  std::mt19937 random_;
  int step_ = 0;
  int ids_ = 0;
  std::set<std::string> made_;  // by temporary id
  Edits edits_;
};

}  // namespace syncer::testing

#endif  // TESTING_RANDOM_USER_H_
