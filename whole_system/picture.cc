/*
 * Keeps copies of objects, rows of cells and lists as a window would, and compares them with a
 * newly loaded picture. Hear only collects names, under the lock; LoadObjects and LoadLists later
 * take those names and fetch their present state through the window. The constructor uses the same
 * path, with a made-up update that names everything on the disk. Documents have to be loaded
 * before their rows, because a row's load needs the thread id that Keep noted.
 */
#include "whole_system/picture.h"

#include <leveldb/write_batch.h>

#include <utility>

#include "syncer/core/base/id.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {
namespace {

// An update that names all there is.
ChangesData NameAll(const std::string& user_id, leveldb::DB* db) {
  const Payload replica = ReadReplica(db);
  Changes changes(Changes::kLocalStep);
  IndexStore lists(db);
  ChangesData all;
  ForEachObject(replica, [&](const std::string& id, const Type& type, const Object& object) {
    // Never written to the disk: UpdateIndexes runs here only for the lists it notes in the
    // changes.
    leveldb::WriteBatch unused;
    type.UpdateIndexes(&unused, &lists, user_id, object, false, &changes);
    all.add_ids(id);
    return true;
  });
  for (const auto& row : replica.document_cell_sections()) {
    for (const Section& cell : row.cell_sections()) {
      changes.AddCellRow(row.document_id(), "", CellRowId(cell));
    }
  }
  changes.SerializeForJs(&all);
  return all;
}

}  // namespace

Picture::Picture(TestWindow* window, const std::string& user_id, leveldb::DB* replica)
    : window_(window) {
  Hear(NameAll(user_id, replica));
  LoadObjects();
  LoadLists();
}

void Picture::Hear(const ChangesData& changes) {
  const std::lock_guard lock(mutex_);
  named_.ids.insert(changes.ids().begin(), changes.ids().end());
  for (const auto& replaced : changes.temp_ids()) {
    if (ID::IsCellSectionId(replaced.temp_id())) continue;  // its row is named
    // Naming the temporary id as well makes LoadObjects drop the copy that is kept under it.
    named_.ids.insert(replaced.temp_id());
    named_.real_ids[replaced.temp_id()] = replaced.real_id();
  }
  for (const auto& cells : changes.cell_sections()) {
    for (const auto& row : cells.changed_rows()) named_.rows[row.row_id()] = cells.document_id();
  }
  for (const auto& list : changes.indexes()) {
    if (!list.in_place()) named_lists_.insert(list.index_id());
  }
  for (const auto& moved : changes.index_temp_ids()) {
    // Both names are loaded again, so the text under the old one goes and the new one appears.
    named_lists_.insert({moved.temp_id(), moved.real_id()});
  }
}

void Picture::LoadObjects() {
  std::unique_lock lock(mutex_);
  // The names are taken before the load, and the lock is let go: an update that comes meanwhile is
  // noted for the next call, neither lost nor held up.
  const Named named = std::exchange(named_, {});
  lock.unlock();
  for (const auto& [temp_id, real_id] : named.real_ids) {
    real_ids_[temp_id] = real_id;
    // Cells loaded under a temporary row id move to the real one, unless that row is already
    // there.
    if (auto row = rows_.extract(temp_id)) rows_.try_emplace(real_id, std::move(row.mapped()));
  }
  LoadData::Request request;
  for (const std::string& id : named.ids) {
    // Erased before the load, so an object that no longer comes back stays gone.
    objects_[ID::Type(id)].erase(id);
    request.add_object_ids(id);
  }
  if (!named.ids.empty()) {
    ForEachRecord(window_->Load(request).objects(), [&](const Object& object) { Keep(object); });
  }
  if (!named.rows.empty()) LoadRows(named.rows);
}

void Picture::Keep(const Object& object) {
  const std::string id = IdOf(object);
  std::unique_ptr<Object>& copy = objects_[ID::Type(id)][id];
  copy.reset(object.New());
  copy->CopyFrom(object);
  if (const auto* const document = dynamic_cast<const Document*>(&object)) {
    // A row may name its document by either id, so the thread is found under both.
    thread_ids_[document->id()] = thread_ids_[document->temp_id()] = document->thread_id();
  } else if (const auto* const section = dynamic_cast<const Section*>(&object)) {
    thread_ids_[section->document_id()] = section->thread_id();
  }
}

void Picture::LoadRows(const std::map<std::string, std::string>& rows) {
  LoadData::Request request;
  for (const auto& [row_id, document_id] : rows) {
    if (!thread_ids_.contains(document_id)) {
      // The update that names the document is still to come.
      const std::lock_guard lock(mutex_);
      // Hear may have named the row again by now; emplace then keeps the newer entry. Taking the
      // lock here requires that LoadObjects has released it.
      named_.rows.emplace(row_id, document_id);
      continue;
    }
    // One load for each row, even within one document: the answer's groups are matched to the rows
    // by position alone.
    LoadData::Request::CellSectionLoad* const load = request.add_cell_section_loads();
    load->set_document_id(document_id);
    load->set_thread_id(thread_ids_[document_id]);
    load->add_row_ids(SawReplaced(row_id) ? real_ids_[row_id] : row_id);
  }
  const LoadData::Response response = window_->Load(request);
  for (int i = 0; i < request.cell_section_loads_size(); ++i) {
    const auto& group = response.objects().document_cell_sections().at(i);
    std::vector<Section>& cells = rows_[request.cell_section_loads(i).row_ids(0)];
    // An empty group empties the row, which is how deleted cells disappear.
    cells.assign(group.cell_sections().begin(), group.cell_sections().end());
    const std::string& thread_id = group.thread_id();
    for (Section& cell : cells) {
      // A cell gets its group's thread id, in its real form if this window knows one, so that its
      // text can equal that of a picture loaded later.
      cell.set_thread_id(SawReplaced(thread_id) ? real_ids_[thread_id] : thread_id);
    }
  }
}

void Picture::LoadLists() {
  std::unique_lock lock(mutex_);
  // Lists that an earlier load did not give out are asked for again along with the newly named
  // ones.
  withheld_lists_.merge(std::exchange(named_lists_, {}));
  lock.unlock();
  if (withheld_lists_.empty()) return;
  LoadData::Request request;
  for (const std::string& name : withheld_lists_) {
    lists_.erase(name);
    request.add_index_ids(name);
  }
  // The objects that come along are not kept: they would hide an update that never came.
  const LoadData::Response response = window_->Load(request);
  for (const LoadData::Response::Index& list : response.indexes()) {
    withheld_lists_.erase(list.name());
    if (list.entries().empty()) continue;
    // A list "a" with the entries x, sorted by 5, and y, sorted by 7, becomes "a: x5 y7", so a
    // change of order or of sort value shows up as a difference.
    std::string& text = lists_[list.name()] = list.name() + ":";
    for (const auto& entry : list.entries()) text += " " + entry.object_id() + entry.sort_value();
  }
}

const Object* Picture::FindObject(const std::string& id) const {
  const auto kind = objects_.find(ID::Type(id));
  if (kind == objects_.end()) return nullptr;
  const auto found = kind->second.find(id);
  return found != kind->second.end() ? found->second.get() : nullptr;
}

Texts Picture::Describe() const {
  Texts texts = lists_;
  for (const auto& [type, objects] : objects_) {
    for (const auto& [id, object] : objects) texts[id] = object->ShortDebugString();
  }
  for (const auto& [row_id, cells] : rows_) {
    // Appended, not assigned: a cell that is wrongly held in two rows gets a doubled text and so
    // differs.
    for (const Section& cell : cells) texts[cell.id()] += cell.ShortDebugString();
  }
  return texts;
}

std::string Picture::DifferenceFrom(Picture* fresh, const Ids& lost_root_ids) {
  // The lists in the engine's memory are only known from updates.
  for (const auto& [name, text] : lists_) {
    if (!fresh->lists_.contains(name)) fresh->withheld_lists_.insert(name);
  }
  fresh->LoadLists();
  // What the fresh picture was not given either cannot be compared, so it is left out here.
  for (const std::string& name : fresh->withheld_lists_) lists_.erase(name);
  const Texts expected = fresh->Describe();

  const auto was_removed = [&](const Object& object) {
    // Both conditions are needed: an object missing from the fresh picture under a root that was
    // not lost is still reported.
    return !expected.contains(IdOf(object)) && lost_root_ids.contains(RootOf(object));
  };
  for (auto& [type, objects] : objects_) {
    std::erase_if(objects, [&](const auto& entry) { return was_removed(*entry.second); });
  }
  for (auto& [row_id, cells] : rows_) std::erase_if(cells, was_removed);
  return Difference(Describe(), expected);
}

}  // namespace syncer::testing
