// Opening a thread: its document, the first rows of its spreadsheets, a window of its messages.

#include <algorithm>
#include <string_view>

#include "syncer/app/handlers/loads/js_syncer_loader.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/stopwatch.h"
#include "syncer/core/database.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using SectionEnum = proto::section::Section;

// Gathers what a thread shows when it is opened. LoadThread reads the thread, lets LoadDocument
// and LoadMessageWindow fetch the two large parts, then adds the members, the folders that hold
// the thread, and the signals. LoadDocument collects the sections first, because LoadFirstRows
// picks the rows out of them and passes those to LoadCellSections, which also answers the cell
// loads of a request directly.
constexpr int kMessageWindow = LoadData::MESSAGE_LIST_INITIAL_CHUNK_SIZE;
// Counted from the newest message: of 200 messages the search covers places 199 down to 124.
constexpr int kUnreadSearchDepth = 76;
// Shared by all tables of a document, not granted to each.
constexpr size_t kFirstRows = 100;

// The place of an object in a list, or -1.
int FindEntry(const LoadData::Response::Index& index, const std::string& id) {
  for (int i = 0; i < index.entries_size(); ++i) {
    if (index.entries(i).object_id() == id) return i;
  }
  return -1;
}

// The rows of the first tab come first; within a tab they keep their order.
void SortByTab(const std::vector<const Section*>& sections, std::vector<const Section*>* rows) {
  std::map<std::string_view, std::string_view> tab_positions;  // by table
  for (const Section* section : sections) {
    if (section->type() == SectionEnum::TABLE_BODY_TYPE) {
      tab_positions[section->id()] = section->content().table_body().tab_position();
    }
  }
  // Tab positions are compared as text. A row whose table is not among the sections gets an empty
  // position and goes to the front.
  std::ranges::stable_sort(*rows, {}, [&](const Section* row) {
    const auto found = tab_positions.find(row->parents().container_id());
    return found != tab_positions.end() ? found->second : std::string_view();
  });
}

}  // namespace

void JsSyncerLoader::LoadThread(const BulkLoad& load) {
  const Stopwatch stopwatch;
  const std::string& thread_id = load.arg0();
  const Thread* const thread = Load<Thread>(thread_id);
  if (thread != nullptr && thread->has_document_id()) LoadDocument(*thread);
  // This flag belongs to the bulk load; the request has a mobile flag of its own.
  if (!load.mobile()) LoadMessageWindow(load, thread);
  LoadIndex(lists::kMembersOfThread + thread_id);
  for (const Index::Entry& entry : LoadIndex(lists::kEntriesForObject + thread_id)->entries()) {
    const FolderObject* const placement = Load<FolderObject>(entry.object_id());
    if (placement != nullptr) LoadObject(placement->folder_id(), false);
  }
  LoadIndex(lists::kSignalsOfThread + thread_id);
  LOG(INFO) << "LoadThread: " << thread_id << " completed in " << stopwatch.milliseconds() << "ms.";
}

void JsSyncerLoader::LoadDocument(const Thread& thread) {
  const Document* const document = Load<Document>(thread.document_id());
  const Index* const index = LoadIndex(lists::kSectionsOfDocument + thread.document_id());
  // The list can be refused, as when the document's sections are not known to be complete; then no
  // cells or elements are loaded either.
  if (index == nullptr) return;

  std::vector<const Section*> sections;
  // A set, so that a config used by several elements has its manifest loaded once.
  std::set<std::string> element_config_ids;
  for (const Index::Entry& entry : index->entries()) {
    const Section* const section = Load<Section>(entry.object_id(), true);
    if (section == nullptr) continue;
    sections.push_back(section);
    if (section->type() == SectionEnum::ELEMENT_BODY_TYPE &&
        section->content().element_body().has_element_config_id()) {
      element_config_ids.insert(section->content().element_body().element_config_id());
    }
  }
  if (document != nullptr && document->has_10x_format()) LoadFirstRows(thread, *document, sections);
  for (const std::string& id : element_config_ids) LoadElementResourceManifest(id);
}

void JsSyncerLoader::LoadFirstRows(const Thread& thread, const Document& document,
                                   const std::vector<const Section*>& sections) {
  std::vector<const Section*> rows;
  for (const Section* section : sections) {
    if (section->type() == SectionEnum::TABLE_ROW_TYPE) rows.push_back(section);
  }
  if (document.miniapp_mode().type() == proto::threads::MiniAppMode::SPREADSHEET) {
    SortByTab(sections, &rows);
  }
  // Cutting after the sort favours the first tab. The minimum matters: resizing beyond the present
  // size would append null pointers, which the loop below would dereference.
  rows.resize(std::min(rows.size(), kFirstRows));

  // Grouping follows the order of container ids, not of tabs, so the first tab may come second in
  // the answer.
  std::map<std::string, std::vector<std::string>> rows_by_container;
  for (const Section* row : rows) {
    rows_by_container[row->parents().container_id()].push_back(row->id());
  }
  for (const auto& [container_id, row_ids] : rows_by_container) {
    LoadCellSections(thread.document_id(), thread.id(), container_id, row_ids, {});
  }
}

void JsSyncerLoader::LoadCellSections(const std::string& document_id, const std::string& thread_id,
                                      const std::string& spreadsheet_id,
                                      const std::vector<std::string>& row_ids,
                                      const std::set<std::string>& col_ids) {
  const Stopwatch stopwatch;
  // Added before any row is read, so the answer has an entry even if none of the rows is found.
  Payload::DocumentCellSections* const cells =
      response_->mutable_objects()->add_document_cell_sections();
  cells->set_document_id(document_id);
  cells->set_thread_id(thread_id);
  cells->set_spreadsheet_id(spreadsheet_id);

  // A row or a column may be asked for by a temporary id that has just been replaced.
  std::set<std::string> columns = col_ids;
  for (const std::string& col_id : col_ids) columns.insert(reader_.RealId(col_id));
  for (const std::string& row_id : row_ids) {
    CellChunk chunk;
    if (!database_->ReadCellChunk(thread_id, row_id, &chunk) || chunk.rows().empty()) continue;
    for (CellChunk::Cell& cell : *chunk.mutable_rows(0)->mutable_cells()) {
      // An empty set of columns means all columns.
      if ((columns.empty() || columns.contains(cell.col_id())) && !cell.cell_section().deleted()) {
        cells->add_cell_sections()->Swap(cell.mutable_cell_section());
      }
    }
  }
  LOG(INFO) << "LoadCellSections: " << thread_id << " for " << row_ids.size()
            << " rows completed in " << stopwatch.milliseconds() << "ms.";
}

// Around the message to show, or where the reader of a channel left off; or else the newest.
void JsSyncerLoader::LoadMessageWindow(const BulkLoad& load, const Thread* thread) {
  const Index& messages = *LoadIndex(lists::kMessagesOfThread + load.arg0());
  int centre = -1;
  if (!load.arg1().empty()) {
    // An id that is not in the list gives -1 and so the newest messages; the place last seen is
    // not tried instead.
    centre = FindEntry(messages, reader_.RealId(load.arg1()));
  } else if (thread != nullptr && thread->thread_class() == proto::threads::ThreadEnum::CHANNEL) {
    centre = FindLastSeenMessage(messages, *thread);
  }
  // One past the last entry. With 200 messages and a window of 30 that gives start 170 and end
  // 199; with no messages, start is 0 and end is -1, and the loop does not run.
  if (centre < 0) centre = messages.entries_size();

  const int start = std::max(0, centre - kMessageWindow);
  const int end = std::min(messages.entries_size() - 1, centre + kMessageWindow);
  std::vector<std::string> window;
  for (int i = end; i >= start; --i) window.push_back(messages.entries(i).object_id());
  LoadMessages(window);
}

int JsSyncerLoader::FindLastSeenMessage(const Index& messages, const Thread& thread) {
  const int oldest = std::max(0, messages.entries_size() - kUnreadSearchDepth);
  for (int i = messages.entries_size() - 1; i >= oldest; --i) {
    const std::optional<Message> message = reader_.Get<Message>(messages.entries(i).object_id());
    // A message that cannot be read counts as sequence 0 and so ends the search as if it had been
    // seen.
    if ((message ? message->sent_sequence() : 0) <= thread.seen_message_sequence()) return i;
  }
  return -1;
}

}  // namespace syncer
