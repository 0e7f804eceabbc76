#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/store/temp_ids.h"

namespace syncer {
namespace {

leveldb::Status ResolveParents(const Storage& storage, Section* section) {
  leveldb::Status status;
  if (!section->has_parents()) return status;
  auto* const parents = section->mutable_parents();
  if (parents->has_container_id()) status = storage.ResolveId(parents->mutable_container_id());
  for (std::string& id : *parents->mutable_ids()) {
    if (status.ok()) status = storage.ResolveId(&id);
  }
  return status;
}

// A column that gets its real id is renamed in a row when that is next read. To do it at once would
// write every row once for each new column.
leveldb::Status ResolveColumns(const Storage& storage, CellChunk* chunk) {
  leveldb::Status status;
  bool renamed = false;
  for (CellChunk::Row& row : *chunk->mutable_rows()) {
    for (CellChunk::Cell& cell : *row.mutable_cells()) {
      if (ID::IsTempId(cell.col_id())) {
        status = storage.ResolveId(cell.mutable_col_id());
        renamed = renamed || !ID::IsTempId(cell.col_id());
      }
      if (status.ok() && cell.has_cell_section()) {
        status = ResolveParents(storage, cell.mutable_cell_section());
      }
      if (!status.ok()) return status;
    }
  }
  if (renamed) DropDuplicateCells(chunk);
  return chunk->has_document_id() ? storage.ResolveId(chunk->mutable_document_id()) : status;
}

// Puts a row where it belongs now. The checksums need not hear of it: they know no row of a new
// thread, and no new row.
void MoveChunk(const std::string& old_thread_id, const std::string& old_row_id,
               const std::string& row_id, const CellChunk& chunk, leveldb::WriteBatch* batch) {
  batch->Delete(ChunkKey(old_thread_id, old_row_id));
  batch->Delete(DirtyChunkKey(old_thread_id, old_row_id));
  PutRecord(batch, ChunkKey(chunk.thread_id(), row_id), chunk);
  if (CellChunkIsDirty(chunk)) batch->Put(DirtyChunkKey(chunk.thread_id(), row_id), "");
}

}  // namespace

leveldb::Status Storage::FindCellChunk(CellChunk* out, bool follow_temp_ids,
                                       const leveldb::Slice& thread_id,
                                       const leveldb::Slice& row_id) const {
  std::string real_thread_id = thread_id.ToString();
  std::string real_row_id = row_id.ToString();
  leveldb::Status status;
  if (follow_temp_ids) status = ResolveId(&real_thread_id);
  if (follow_temp_ids && status.ok()) status = ResolveId(&real_row_id);
  if (status.ok()) status = ReadRecord(db_, ChunkKey(real_thread_id, real_row_id), out);
  return status.ok() ? ResolveColumns(*this, out) : status;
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

leveldb::Status Storage::MoveRows(const std::string& temp_thread_id, const Thread& thread,
                                  leveldb::WriteBatch* batch) const {
  return ScanPrefix(db_, ChunkKeyPrefix(temp_thread_id),
                    [&](const leveldb::Slice& row_id, const leveldb::Slice& value) {
                      CellChunk chunk;
                      ParseRecord(row_id, value, &chunk);
                      chunk.set_thread_id(thread.id());
                      if (thread.has_document_id()) chunk.set_document_id(thread.document_id());
                      MoveChunk(temp_thread_id, row_id.ToString(), row_id.ToString(), chunk, batch);
                      return true;
                    });
}

leveldb::Status Storage::MoveRow(std::string thread_id, const std::string& temp_row_id,
                                 const std::string& row_id, leveldb::WriteBatch* batch) const {
  CellChunk chunk;
  leveldb::Status status = ResolveId(&thread_id);
  if (status.ok()) status = FindCellChunk(&chunk, false, thread_id, temp_row_id);
  if (!status.ok()) return status.IsNotFound() ? leveldb::Status::OK() : status;
  ReplaceNamedId(temp_row_id, row_id, &chunk);

  // The service's copy of the row may have overtaken the answer.
  CellChunk received;
  status = FindCellChunk(&received, false, thread_id, row_id);
  if (!status.ok() && !status.IsNotFound()) return status;
  if (!received.rows().empty() && !chunk.rows().empty()) {
    received.mutable_rows(0)->mutable_cells()->MergeFrom(chunk.rows(0).cells());
    DropDuplicateCells(&received);
    chunk = std::move(received);
  }
  MoveChunk(thread_id, temp_row_id, row_id, chunk, batch);
  return leveldb::Status::OK();
}

bool Storage::ApplyCellSectionsToRow(std::string thread_id, const std::string& document_id,
                                     const std::string& container_id, std::string row_id,
                                     const std::vector<const Section*>& cells,
                                     const CellCallback& existing_cell,
                                     const CellCallback& new_cell,
                                     const ChunkCallback& chunk_callback) {
  if (!ResolveId(&thread_id).ok() || !ResolveId(&row_id).ok()) return false;
  CellChunk chunk;
  const leveldb::Status status = FindCellChunk(&chunk, false, thread_id, row_id);
  if (!status.ok() && !status.IsNotFound()) {
    LOG(ERROR) << "SYNCER Cannot read row " << row_id << ": " << status.ToString();
    return false;
  }
  if (!InitializeChunk(thread_id, document_id, container_id, row_id, &chunk)) return true;

  std::map<std::string, std::vector<const Section*>> incoming;  // by column
  for (const Section* cell : cells) {
    std::string col_id = CellColId(*cell);
    if (!ResolveId(&col_id).ok()) return false;
    incoming[col_id].push_back(cell);
  }

  CellChunk::Row* const row = chunk.mutable_rows(0);
  for (CellChunk::Cell& cell : *row->mutable_cells()) {
    const auto match = incoming.extract(cell.col_id());
    if (match.empty()) continue;
    for (const Section* section : match.mapped()) {
      existing_cell(*section, cell.mutable_cell_section());
    }
  }
  for (const auto& [col_id, sections] : incoming) {
    CellChunk::Cell cell;
    cell.set_col_id(col_id);
    for (const Section* section : sections) {
      const CellCallback& apply = cell.cell_section().has_id() ? existing_cell : new_cell;
      apply(*section, cell.mutable_cell_section());
    }
    if (cell.cell_section().has_id()) *row->add_cells() = std::move(cell);
  }
  chunk_callback(&chunk);
  return true;
}

bool Storage::UpdateCellRow(const std::string& thread_id, const std::string& document_id,
                            const std::string& container_id, const std::string& row_id,
                            const std::vector<const Section*>& cells,
                            const CellUpdate& existing_cell, const CellUpdate& new_cell,
                            Changes* changes) {
  bool changed = false;
  bool written = true;
  const bool is_read = ApplyCellSectionsToRow(
      thread_id, document_id, container_id, row_id, cells,
      [&](const Section& incoming, Section* stored) { changed |= existing_cell(incoming, stored); },
      [&](const Section& incoming, Section* stored) { changed |= new_cell(incoming, stored); },
      [&](CellChunk* chunk) {
        if (!changed) return;
        leveldb::WriteBatch batch;
        written =
            WriteCellChunk(chunk->thread_id(), chunk->rows(0).row_id(), *chunk, &batch, changes) &&
            Commit(&batch, changes);
      });
  return is_read && written;
}

}  // namespace syncer
