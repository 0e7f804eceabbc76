/*
 * Handles the cells of a spreadsheet row that are stored together: finds a cell's row and column,
 * prepares the chunk for a row, searches its cells and removes doubled ones. Unsent edits, in
 * either of a cell's two lists, decide whether a chunk is dirty and which of two cells stays.
 */
#include "syncer/core/store/cell_chunk.h"

#include <map>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

bool HasUnsentEdits(const Section& cell) {
  return !cell.dirty().empty() || !cell.pending().empty();
}

}  // namespace

bool HasCellId(const Section& section) {
  return ID::IsCellSectionId(section.id()) && section.id().find(';') != std::string::npos;
}

std::string CellRowId(const Section& cell) {
  const auto& parents = cell.parents().ids();
  // Two parents are the row and then the column, and they win over the id. With any other number
  // the row is taken from the id itself.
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
  // Only the first row is compared. The ids above are filled in by now, so a chunk may have
  // changed even when this returns false.
  const std::string& stored_row_id = chunk->rows(0).row_id();
  if (stored_row_id == row_id) return true;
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

bool CellChunkIsDirty(const CellChunk& chunk) { return AnyCellSection(chunk, HasUnsentEdits); }

void DropDuplicateCells(CellChunk* chunk) {
  for (CellChunk::Row& row : *chunk->mutable_rows()) {
    // Empties the row and puts the cells back one by one, so those kept stay in the order in which
    // their columns first came.
    google::protobuf::RepeatedPtrField<CellChunk::Cell> cells;
    cells.Swap(row.mutable_cells());
    std::map<std::string, CellChunk::Cell*> kept;  // by column
    for (CellChunk::Cell& cell : cells) {
      CellChunk::Cell*& place = kept[cell.col_id()];
      // A later cell without edits is dropped, and one with edits takes the earlier one's place:
      // A, B, edited A becomes edited A, B. Where both have edits, the later wins.
      if (place != nullptr && !HasUnsentEdits(cell.cell_section())) continue;
      if (place == nullptr) place = row.add_cells();
      *place = std::move(cell);
    }
  }
}

}  // namespace syncer
