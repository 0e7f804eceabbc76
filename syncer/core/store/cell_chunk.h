#ifndef SYNCER_CORE_STORE_CELL_CHUNK_H_
#define SYNCER_CORE_STORE_CELL_CHUNK_H_

#include <functional>
#include <string>

namespace syncer {

class CellChunk;
class Section;

// A spreadsheet has a section for each cell, far too many for a record each: a CellChunk holds all
// cells of one row.

// Whether the section's id is a cell's, with a row and a column. What comes from outside may hold
// anything where cells belong.
bool HasCellId(const Section& section);

// The row and the column that a cell stands in.
std::string CellRowId(const Section& cell);
std::string CellColId(const Section& cell);

// Gives an empty chunk its ids and its row, and a stored one the ids that it lacks. False when the
// stored row is another one than the row asked for.
bool InitializeChunk(const std::string& thread_id, const std::string& document_id,
                     const std::string& container_id, const std::string& row_id, CellChunk* chunk);

bool AnyCellSection(const CellChunk& chunk, const std::function<bool(const Section&)>& test);

// Whether any cell has unsent edits.
bool CellChunkIsDirty(const CellChunk& chunk);

// Where a row came to hold a column twice, under both of its ids, keeps one cell: that with unsent
// edits, or else the first.
void DropDuplicateCells(CellChunk* chunk);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_CELL_CHUNK_H_
