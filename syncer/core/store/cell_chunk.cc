#include "syncer/core/store/cell_chunk.h"

#include <leveldb/write_batch.h>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/store/keys.h"

namespace syncer {
namespace {

// Where the text is a temporary id other than the real one, puts that in; returns whether it did.
bool ReplaceTempId(const std::string& real_id, std::string* id) {
  if (!ID::IsTempId(*id) || *id == real_id) return false;
  *id = real_id;
  return true;
}

}  // namespace

std::string CellRowId(const Section& cell) {
  const auto& parents = cell.parents().ids();
  return parents.size() == 2 ? parents[0] : ID::GetRowId(cell.id());
}

std::string CellColId(const Section& cell) {
  const auto& parents = cell.parents().ids();
  return parents.size() == 2 ? parents[1] : ID::GetColId(cell.id());
}

bool InitializeChunk(const std::string& thread_id, const std::string& document_id,
                     const std::string& container_id, const std::string& row_id, CellChunk* chunk) {
  if (chunk->thread_id().empty()) chunk->set_thread_id(thread_id);
  if (chunk->document_id().empty()) chunk->set_document_id(document_id);
  if (chunk->container_id().empty() && !container_id.empty()) chunk->set_container_id(container_id);
  if (chunk->rows().empty()) {
    chunk->add_rows()->set_row_id(row_id);
    return true;
  }
  // A row may be stored under its temporary id and asked for by its real one, or the reverse.
  const std::string& stored_row_id = chunk->rows(0).row_id();
  if (stored_row_id == row_id || ID::IsTempId(stored_row_id) != ID::IsTempId(row_id)) return true;
  LOG(ERROR) << "Found unexpected row mismatch " << stored_row_id << " " << row_id;
  return false;
}

bool AnyCellSection(const CellChunk& chunk, const std::function<bool(const Section&)>& test) {
  for (const CellChunk::Row& row : chunk.rows()) {
    for (const CellChunk::Cell& cell : row.cells()) {
      if (test(cell.cell_section())) return true;
    }
  }
  return false;
}

bool CellChunkIsDirty(const CellChunk& chunk) {
  return AnyCellSection(chunk, [](const Section& section) {
    return !section.dirty().empty() || !section.pending().empty();
  });
}

bool ReplaceChunkTempIds(const std::string& thread_id, const std::string& document_id,
                         const std::string& row_id, CellChunk* chunk, leveldb::WriteBatch* batch) {
  const std::string old_thread_id = chunk->thread_id();
  const std::string old_row_id = chunk->rows(0).row_id();
  const bool document_changed = ReplaceTempId(document_id, chunk->mutable_document_id());
  const bool thread_changed = ReplaceTempId(thread_id, chunk->mutable_thread_id());
  const bool row_changed = ReplaceTempId(row_id, chunk->mutable_rows(0)->mutable_row_id());
  if (thread_changed || row_changed) {
    batch->Delete(ChunkKey(old_thread_id, old_row_id));
    batch->Delete(DirtyChunkKey(old_thread_id, old_row_id));
  }
  return document_changed || thread_changed || row_changed;
}

}  // namespace syncer
