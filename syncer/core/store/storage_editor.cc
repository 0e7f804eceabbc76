// Merges the document editor's edits into the store.

#include <leveldb/write_batch.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "rollouts.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/store/temp_ids.h"

namespace syncer {
namespace {

using DocumentSection = proto::section::Section;

// Says nothing about an edit; everything else that the editor sends does.
bool IsIgnoredField(int number) {
  return number == Section::kIdFieldNumber || number == Section::kSequenceFieldNumber ||
         number == Section::kLocalSequenceFieldNumber;
}

bool EditsAnything(const Section& input) {
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  input.GetReflection()->ListFields(input, &fields);
  return std::any_of(fields.begin(), fields.end(),
                     [](const auto* field) { return !IsIgnoredField(field->number()); });
}

bool HoldsSections(DocumentSection::Type type) {
  switch (type) {
    case DocumentSection::LIST_TYPE:
    case DocumentSection::TABLE_BODY_TYPE:
    case DocumentSection::TABLE_COL_TYPE:
    case DocumentSection::TABLE_ROW_TYPE:
    case DocumentSection::ELEMENT_BODY_TYPE:
    case DocumentSection::PRESENTATION_TYPE:
      return true;
    default:
      return false;
  }
}

// Which version the editor worked on. Keeps the newer sequence, unless the edit was made on a
// version that the service has replaced since: then the service must see the older one.
void CheckSequence(const Section& local, Section* input) {
  if (local.sequence() <= 0) return;
  if (input->sequence() == local.sequence()) {
    input->clear_sequence();
    return;
  }
  const auto describe = [&] {
    return " id=" + input->id() + " local=" + std::to_string(local.sequence()) +
           " input=" + std::to_string(input->sequence());
  };
  if (input->sequence() > local.sequence()) {
    LOG(ERROR) << "SERIOUS ERROR: Input section has a _greater_ sequence "
               << "number than the local DB. This should not be possible." << describe();
  } else if (!local.has_merged_state()) {
    LOG(ERROR) << "BUG: Sequence number skip-ahead race condition when "
               << "saving section, but local section has source "
               << Source::Type_Name(local.source())
               << " and is missing merged_state(). This will result in "
               << "duplicated data.";
  } else if (local.merged_state() == MergedState::NETWORK) {
    LOG(INFO) << "Three-way merge failed, and client is editing an "
              << "earlier version of the section. Data will be "
              << "duplicated in some cases." << describe();
  } else {
    input->clear_sequence();
  }
}

// Marks the fields that the edit sets, and makes room for its messages, which replace the local
// ones whole. False when the edit changes nothing.
bool MarkEditedFields(const Section& input, Section* local) {
  const auto* reflection = input.GetReflection();
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  reflection->ListFields(input, &fields);
  bool changed = false;
  for (const auto* field : fields) {
    if (IsIgnoredField(field->number())) continue;
    changed = true;
    const auto& marks = local->dirty();
    if (std::find(marks.begin(), marks.end(), field->number()) == marks.end()) {
      local->add_dirty(field->number());
    }
    if (field->cpp_type() == google::protobuf::FieldDescriptor::CPPTYPE_MESSAGE) {
      reflection->ClearField(local, field);
    }
  }
  return changed;
}

// Merges an edited section into the stored copy, or into an empty one. True when there is something
// to write.
bool MergeEditorSections(const std::string& thread_id, const std::string& document_id,
                         Section input, Section* local, bool exists, bool cell_section) {
  CheckSequence(*local, &input);
  if (!MarkEditedFields(input, local)) return false;
  // The stored one may be the real id that replaced the editor's.
  if (local->has_id()) input.clear_id();
  local->MergeFrom(input);
  local->set_merged_state(MergedState::LOCAL);
  const int64_t now = timestamp();
  if (!exists) {
    local->clear_sequence();
    if (!cell_section) {
      local->set_thread_id(thread_id);
      local->set_document_id(document_id);
    }
    local->set_created_usec(now);
  }
  local->set_updated_usec(now);
  return true;
}

// Leaves out empty where there is no such section. False when the store can't tell.
bool ReadSection(const Storage& storage, const std::string& id, Section* out) {
  const leveldb::Status status = storage.ReadStatus(id, out, true);
  // A damaged record's own id would lead the edit to another section.
  if (out->has_id() && !ID::IsTempId(id)) out->set_id(id);
  if (status.ok() || status.IsNotFound()) return true;
  LOG(ERROR) << "Cannot read section " << id;
  return false;
}

// Most keystrokes name none. Their bytes tell that in an eighth of the time that their fields take.
bool MayNameTempIds(const Section& section) {
  constexpr size_t kHeadSize = 9;  // enough to tell "temp:C:", which is never replaced
  const std::string bytes = section.SerializePartialAsString();
  for (size_t at = 0; (at = bytes.find("temp:", at)) != std::string::npos; ++at) {
    if (ID::IsTempId(bytes.substr(at, kHeadSize))) return true;
  }
  return false;
}

// The editor may not have heard yet that what a section names got its real id: its document, a
// parent, the target of a link. Its own id stays, and is followed when it is read. False when the
// store can't tell.
bool ResolveNamedIds(const Storage& storage, Section* section) {
  if (!MayNameTempIds(*section)) return true;
  const std::string own_id = section->id();
  for (const std::string& temp_id : NamedTempIds(*section)) {
    std::string id = temp_id;
    if (!storage.ResolveId(&id).ok()) return false;
    if (id != temp_id) ReplaceNamedId(temp_id, id, section);
  }
  section->set_id(own_id);
  return true;
}

using FindSection = std::function<Section*(const std::string& id)>;

// The positions from the outermost ancestor down to the section. What comes from outside may name a
// section among its own ancestors: the path ends there.
std::string ComputePositionPath(const Section& section, const FindSection& find) {
  std::string path = section.position();
  std::set<std::string> visited = {section.id()};
  const Section* current = &section;
  while (current != nullptr && current->parents().ids_size() > 0) {
    const auto& ids = current->parents().ids();
    for (int i = ids.size() - 1; i > 0; --i) {
      const Section* const ancestor = find(ids[i]);
      if (ancestor != nullptr) path = ancestor->position() + "-" + path;
    }
    current = visited.insert(ids[0]).second ? find(ids[0]) : nullptr;
    if (current != nullptr) path = current->position() + "-" + path;
  }
  return path;
}

}  // namespace

// Gives the edited sections their new position paths, and adds an edit for every section whose path
// changes with them. False when a section could not be read: a path without it would be wrong.
bool Storage::AddPositionUpdates(const std::vector<std::string>& section_ids,
                                 std::vector<Section>* edits) const {
  // Typing concerns few sections of a long document: each is read when it is asked for.
  const std::unordered_set<std::string_view> document(section_ids.begin(), section_ids.end());
  std::map<std::string, Section> sections;
  bool all_read = true;
  const FindSection find = [&](const std::string& id) -> Section* {
    const auto known = sections.find(id);
    if (known != sections.end()) return &known->second;
    if (!document.contains(id)) return nullptr;
    Section section;
    if (!ReadSection(*this, id, &section)) all_read = false;
    if (!section.has_id()) return nullptr;
    return &sections.emplace(id, std::move(section)).first->second;
  };

  // First bring the copies to where the merge will leave them: an edit carries only what it
  // changes.
  std::vector<const Section*> merged;
  std::set<std::string> edited_ids;
  std::set<std::string> changed_containers;
  for (const Section& edit : *edits) {
    Section stored;
    if (!ReadSection(*this, edit.id(), &stored)) return false;
    if (!stored.has_id()) stored.set_id(edit.id());
    const std::string id = stored.id();
    Section* const section = &sections.try_emplace(id, std::move(stored)).first->second;
    if (edit.has_position()) section->set_position(edit.position());
    if (edit.has_parents()) *section->mutable_parents() = edit.parents();
    if (HoldsSections(section->type())) {
      changed_containers.insert(id);
      if (section->parents().ids_size() > 0) {
        changed_containers.insert(section->parents().container_id());
      }
    }
    merged.push_back(section);
    edited_ids.insert(id);
  }

  // A path that stays is no edit, or every keystroke would be sent at once.
  for (size_t i = 0; i < merged.size(); ++i) {
    // Nor may a path make a section of what is a mere id.
    if (!document.contains(merged[i]->id()) && !EditsAnything((*edits)[i])) continue;
    const std::string path = ComputePositionPath(*merged[i], find);
    if (merged[i]->has_position_path() && merged[i]->position_path() == path) {
      (*edits)[i].clear_position_path();
    } else {
      (*edits)[i].set_position_path(path);
    }
  }
  if (changed_containers.empty()) return all_read;
  for (const std::string& id : section_ids) {
    const Section* const section = find(id);
    if (section == nullptr || edited_ids.contains(id) || section->parents().ids_size() == 0 ||
        !changed_containers.contains(section->parents().container_id())) {
      continue;
    }
    const std::string path = ComputePositionPath(*section, find);
    if (path == section->position_path()) continue;
    Section* const update = &edits->emplace_back();
    update->set_position_path(path);
    update->set_id(section->id());
    update->set_sequence(section->sequence());
  }
  return all_read;
}

// Merges the edited cells of one row, and appends the row where that changed it. False when the
// stored row could not be read.
bool Storage::UpdateEditorCellRow(const std::string& thread_id, const std::string& document_id,
                                  const std::string& row_id,
                                  const std::vector<const Section*>& cells,
                                  std::vector<std::unique_ptr<CellChunk>>* changed_chunks) {
  bool changed = false;
  const auto merge = [&](bool exists) {
    return [&, exists](const Section& incoming, Section* stored) {
      if (MergeEditorSections(thread_id, document_id, incoming, stored, exists, true)) {
        changed = true;
      }
    };
  };
  return ApplyCellSectionsToRow(
      thread_id, document_id, "", row_id, cells, merge(true), merge(false), [&](CellChunk* chunk) {
        if (changed) changed_chunks->push_back(std::make_unique<CellChunk>(std::move(*chunk)));
      });
}

bool Storage::UpdateFromEditor(std::string thread_id, std::string document_id,
                               const DocumentData& edit, Changes* changes,
                               const std::vector<std::string>& section_ids,
                               const proto::rollouts::RolloutState& rollouts) {
  const Lock lock(&mutex_);
  // The editor may not have heard yet that a new document got its real ids. What is stored under
  // the old ones is in no list, and a row there would stay unsent for ever.
  if (!ResolveId(&thread_id).ok() || !ResolveId(&document_id).ok()) return false;
  std::vector<Section> edits;
  std::deque<Section> cells;
  std::map<std::string, std::vector<const Section*>> cells_by_row;
  for (const Section& section : edit.sections()) {
    const bool is_cell = HasCellId(section);
    if (section.id().size() < 11 || (!is_cell && ID::Type(section.id()) != proto::id::SECTION)) {
      LOG(ERROR) << "SYNCER The editor sent a section with the id " << section.id();
      continue;
    }
    Section* const input = is_cell ? &cells.emplace_back(section) : &edits.emplace_back(section);
    input->clear_dirty();
    input->clear_pending();
    if (!ResolveNamedIds(*this, input)) return false;
    if (!is_cell) continue;
    std::string row_id = CellRowId(*input);
    if (!ResolveId(&row_id).ok()) return false;
    cells_by_row[row_id].push_back(input);
  }
  if (rollouts.syncer_position_path_update() && !AddPositionUpdates(section_ids, &edits)) {
    return false;
  }

  // By their stored ids: one call may edit a section more than once.
  std::map<std::string, Section> sections;
  std::map<std::string, const Object*> merged;
  bool adds_sections = false;
  for (const Section& input : edits) {
    Section stored;
    if (!ReadSection(*this, input.id(), &stored)) return false;
    const std::string id = stored.has_id() ? stored.id() : input.id();
    Section* const section = &sections.try_emplace(id, std::move(stored)).first->second;
    const bool exists = section->has_id();
    if (MergeEditorSections(thread_id, document_id, input, section, exists, false)) {
      merged[id] = section;
      adds_sections = adds_sections || !exists;
    }
  }
  std::vector<std::unique_ptr<CellChunk>> merged_chunks;
  for (const auto& [row_id, row_cells] : cells_by_row) {
    if (!UpdateEditorCellRow(thread_id, document_id, row_id, row_cells, &merged_chunks)) {
      return false;
    }
  }
  if (merged.empty() && merged_chunks.empty()) return true;
  // Nobody would find it again, while the editor took it for saved.
  if ((adds_sections || !merged_chunks.empty()) &&
      (ID::Type(thread_id) != proto::id::THREAD || ID::Type(document_id) != proto::id::DOCUMENT)) {
    LOG(ERROR) << "SYNCER The editor sent new content without its thread and document";
    return false;
  }

  std::vector<const Object*> objects;
  for (const auto& [id, section] : merged) objects.push_back(section);
  std::vector<const CellChunk*> chunks;
  for (const auto& chunk : merged_chunks) chunks.push_back(chunk.get());

  // Editing a personal thread brings it to the top of the inbox, once a day.
  constexpr int64_t kDayUsec = 86'400'000'000;
  Thread thread;
  const int64_t now = timestamp();
  if (local_indexes_->IsPersonalThread(thread_id) && Read(thread_id, &thread, true) &&
      thread.id() == thread_id && thread.inbox_position() < now - kDayUsec) {
    thread.set_inbox_position(now);
    thread.add_dirty(Thread::kInboxPositionFieldNumber);
    objects.push_back(&thread);
  }
  leveldb::WriteBatch batch;
  return WriteObjects(objects, chunks, &batch, changes);
}

}  // namespace syncer
