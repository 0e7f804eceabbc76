#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

const std::string& Find(const std::map<std::string, std::string>& ids, const std::string& id) {
  static const std::string none;
  const auto found = ids.find(id);
  return found != ids.end() ? found->second : none;
}

}  // namespace

leveldb::Status Storage::FindCellChunk(CellChunk* out, bool follow_temp_ids,
                                       const leveldb::Slice& thread_id,
                                       const leveldb::Slice& row_id) const {
  leveldb::Status status = ReadRecord(db_, ChunkKey(thread_id, row_id), out);
  if (!status.IsNotFound() || !follow_temp_ids) return status;

  std::string real_thread_id = thread_id.ToString();
  std::string real_row_id = row_id.ToString();
  for (std::string* const id : {&real_thread_id, &real_row_id}) {
    const leveldb::Status resolved = ResolveId(id);
    if (!resolved.ok()) return resolved;
  }
  if (real_row_id != row_id) status = ReadRecord(db_, ChunkKey(real_thread_id, real_row_id), out);
  if (status.IsNotFound() && real_thread_id != thread_id) {
    status = ReadRecord(db_, ChunkKey(real_thread_id, row_id), out);
  }
  return status;
}

bool Storage::ReadCellChunk(CellChunk* out, bool follow_temp_ids, const leveldb::Slice& thread_id,
                            const leveldb::Slice& row_id) const {
  return FindCellChunk(out, follow_temp_ids, thread_id, row_id).ok();
}

bool Storage::WriteCellChunk(const std::string& thread_id, const std::string& row_id,
                             const CellChunk& chunk, leveldb::WriteBatch* batch, Changes* changes) {
  PutRecord(batch, ChunkKey(thread_id, row_id), chunk);
  const std::string dirty_key = DirtyChunkKey(thread_id, row_id);
  if (CellChunkIsDirty(chunk)) {
    batch->Put(dirty_key, "");
  } else {
    batch->Delete(dirty_key);
    // The service's checksums know neither unsent edits nor rows that it never saw.
    if (!ID::IsTempId(row_id) && !checksum_->UpdateCellChunk(batch, chunk)) return false;
  }
  changes->AddCellRow(chunk.document_id(), chunk.container_id(), row_id);
  return true;
}

bool Storage::ApplyCellSectionsToRow(const std::string& thread_id, const std::string& document_id,
                                     const std::string& container_id, const std::string& row_id,
                                     const std::vector<const Section*>& cells,
                                     const std::map<std::string, std::string>& replaced_ids,
                                     bool follow_temp_ids, const CellCallback& existing_cell,
                                     const CellCallback& new_cell,
                                     const ChunkCallback& chunk_callback) {
  CellChunk chunk;
  leveldb::Status status = FindCellChunk(&chunk, follow_temp_ids, thread_id, row_id);
  if (status.IsNotFound() && !ID::IsTempId(thread_id) && !ID::IsTempId(row_id)) {
    // The row may still be stored under the ids that it had before its first upload.
    const std::string& temp_thread_id = Find(replaced_ids, thread_id);
    const std::string& temp_row_id = Find(replaced_ids, row_id);
    if (!temp_row_id.empty()) status = FindCellChunk(&chunk, false, thread_id, temp_row_id);
    if (status.IsNotFound() && !temp_thread_id.empty()) {
      status =
          FindCellChunk(&chunk, false, temp_thread_id, temp_row_id.empty() ? row_id : temp_row_id);
    }
  }
  if (!status.ok() && !status.IsNotFound()) {
    LOG(ERROR) << "SYNCER Cannot read row " << row_id << ": " << status.ToString();
    return false;
  }
  if (!InitializeChunk(thread_id, document_id, container_id, row_id, &chunk)) return true;

  std::map<std::string, const Section*> incoming;
  for (const Section* cell : cells) incoming[CellColId(*cell)] = cell;
  std::map<std::string, std::string> real_ids;
  for (const auto& [real_id, temp_id] : replaced_ids) {
    if (!temp_id.empty()) real_ids[temp_id] = real_id;
  }

  CellChunk::Row* const row = chunk.mutable_rows(0);
  std::set<std::string> seen;
  for (CellChunk::Cell& cell : *row->mutable_cells()) {
    const std::string& real_col_id = Find(real_ids, cell.col_id());
    const std::string& temp_col_id = Find(replaced_ids, cell.col_id());
    auto match = incoming.find(cell.col_id());
    if (match == incoming.end() && !temp_col_id.empty()) match = incoming.find(temp_col_id);
    if (match == incoming.end() && !real_col_id.empty()) {
      match = incoming.find(real_col_id);
      if (match != incoming.end()) cell.set_col_id(real_col_id);
    }
    if (match == incoming.end()) continue;
    seen.insert(match->first);
    existing_cell(*match->second, cell.mutable_cell_section());
  }
  for (const auto& [col_id, section] : incoming) {
    if (seen.contains(col_id)) continue;
    CellChunk::Cell* const cell = row->add_cells();
    cell->set_col_id(col_id);
    new_cell(*section, cell->mutable_cell_section());
    if (!cell->cell_section().has_id()) row->mutable_cells()->RemoveLast();
  }
  chunk_callback(&chunk);
  return true;
}

}  // namespace syncer
