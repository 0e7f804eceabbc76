#ifndef WHOLE_SYSTEM_PICTURE_H_
#define WHOLE_SYSTEM_PICTURE_H_

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "testing/test_host.h"
#include "whole_system/contents.h"

namespace syncer::testing {

// A window's picture of the data. It loads everything once, and from then on only what an update
// names: whatever changes without being named stays wrong in it.
class Picture {
 public:
  // The replica is only asked what there is; all of it comes through the window's loads.
  Picture(TestWindow* window, const std::string& user_id, leveldb::DB* replica);

  // After a restart of the program. The picture stays: to load it anew would cost most of the
  // test's time, and hide what it has missed so far.
  void set_window(TestWindow* window) { window_ = window; }

  // Notes what an update names. Any thread; all else is for the user's.
  void Hear(const ChangesData& changes);

  // Each loads again what was named since its last call.
  void LoadObjects();
  void LoadLists();

  // The objects of a kind, in the order of their ids.
  template <typename Kind>
  std::vector<const Kind*> All(proto::id::Type type) {
    std::vector<const Kind*> all;
    for (const auto& [id, object] : objects_[type]) {
      all.push_back(static_cast<const Kind*>(object.get()));
    }
    return all;
  }
  // Null where it has none.
  template <typename Kind>
  const Kind* Find(const std::string& id) const {
    return dynamic_cast<const Kind*>(FindObject(id));
  }
  const std::vector<Section>& Cells(const std::string& row_id) { return rows_[row_id]; }
  // Whether this window was told that the temporary id has been replaced.
  bool SawReplaced(const std::string& temp_id) const { return real_ids_.contains(temp_id); }

  // How it differs from a picture that was just loaded. No update names what a tombstone removed:
  // it lets go of that first.
  std::string DifferenceFrom(Picture* fresh, const Ids& lost_root_ids);

 private:
  // What is to be loaded.
  struct Named {
    Ids ids;
    std::map<std::string, std::string> real_ids;  // by temporary id
    std::map<std::string, std::string> rows;      // from row to document
  };

  const Object* FindObject(const std::string& id) const;
  void Keep(const Object& object);
  void LoadRows(const std::map<std::string, std::string>& rows);
  Texts Describe() const;

  TestWindow* window_;

  std::mutex mutex_;  // guards the next two
  Named named_;
  Ids named_lists_;

  std::map<proto::id::Type, std::map<std::string, std::unique_ptr<Object>>> objects_;
  std::map<std::string, std::vector<Section>> rows_;
  Texts lists_;  // without the empty ones
  // The sections of a document are not given out before it is known to be whole.
  Ids withheld_lists_;
  std::map<std::string, std::string> real_ids_;    // by temporary id
  std::map<std::string, std::string> thread_ids_;  // by document
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_PICTURE_H_
