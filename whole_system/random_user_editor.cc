// What a user types into documents and spreadsheets.

#include "syncer/core/base/id.h"
#include "whole_system/random_user.h"

namespace syncer::testing {
namespace {

using SectionEnum = proto::section::Section;

// Makes up one edit of a random document and sends it the way an editor does. EditDocument gathers
// the document's sections and draws what to do; the helpers append new or changed sections to a
// single DocumentData, and one that finds nothing to work on leaves it empty. Further keystrokes
// become further copies of that edit. SendEdits starts a call for each copy before it awaits the
// answers, then notes the fields that were set.
void PutWithin(const std::string& parent_id, Section* section) {
  section->mutable_parents()->add_ids(parent_id);
  section->mutable_parents()->set_container_id(parent_id);
}

// Takes the list by value, so the caller's stays whole; the pointers still lead to the same
// sections.
std::vector<const Section*> OfType(std::vector<const Section*> sections, SectionEnum::Type type) {
  std::erase_if(sections, [&](const Section* section) { return section->type() != type; });
  return sections;
}

}  // namespace

void RandomUser::EditDocument() {
  const Document* const document = Pick<Document>(proto::id::DOCUMENT);
  if (document == nullptr) return;
  Sections sections = picture_->All<Section>(proto::id::SECTION);
  // A section may still name its document by the temporary id, so both ids count as a match.
  std::erase_if(sections, [&](const Section* section) {
    return section->document_id() != document->id() &&
           section->document_id() != document->temp_id();
  });
  const Sections tables = OfType(sections, SectionEnum::TABLE_BODY_TYPE);

  DocumentData edit;
  // The order of the branches matters. Without a table, 3 to 8 adds one and 9 to 11 reaches
  // FillCell, which needs rows and columns. With a table, 3 and 4 add a row or column and 5 to 11
  // fill a cell.
  const int drawn = dice_.Draw(16);
  if (drawn < 3) {
    AddParagraph(*document, sections, &edit);
  } else if (drawn < 9 && tables.empty()) {
    AddTable(*document, &edit);
  } else if (drawn < 5) {
    AddRowOrColumn(*document, KnownId(*tables[0]), dice_.OneIn(2), &edit);
  } else if (drawn < 12) {
    FillCell(sections, &edit);
  } else {
    ChangeSection(sections, &edit);
  }
  // Happens when there was no section to change, or no row or column for a cell.
  if (edit.sections().empty()) return;

  std::vector<DocumentData> edits = {edit};
  // In a new table this is the filled cell, as AddTable adds it last. A lone new row or column has
  // no content, so it is sent just once.
  Section* const last = &*edit.mutable_sections()->rbegin();
  while (last->has_content() && dice_.OneIn(3)) {
    last->mutable_content()->mutable_text()->set_text(NewText());
    // Copies the whole edit, so the later requests repeat all its sections and differ only in the
    // last one's text.
    edits.push_back(edit);
  }
  SendEdits(*document, edits);
}

// An editor doesn't wait for one keystroke's answer before it sends the next, with all that is
// still unconfirmed.
void RandomUser::SendEdits(const Document& document, const std::vector<DocumentData>& edits) {
  // The picture may not have the thread; then the id in the document has to do.
  const Thread* const thread = picture_->Find<Thread>(document.thread_id());
  std::vector<int> request_ids;
  for (const DocumentData& edit : edits) {
    calls::UpdateFromEditor::Request request;
    request.set_thread_id(thread != nullptr ? KnownId(*thread) : document.thread_id());
    request.set_document_id(KnownId(document));
    *request.mutable_document_data() = edit;
    request_ids.push_back(window_->StartCall(calls::UPDATE_FROM_EDITOR, request));
  }
  // Answers are taken in the order of sending, so that the notes for a section follow the order of
  // typing.
  for (size_t i = 0; i < edits.size(); ++i) {
    const bool succeeded = window_->AwaitAnswer(request_ids[i]).call_handler().success();
    for (Section section : edits[i].sections()) {
      // The edit's sections carry no thread id, but Note also needs to learn the object's root.
      section.set_thread_id(document.thread_id());
      const auto note = [&](int field) { promises_->Note(name_, section, field, succeeded); };
      if (section.has_content()) note(Section::kContentFieldNumber);
      if (section.has_position()) note(Section::kPositionFieldNumber);
      if (section.has_parents()) note(Section::kParentsFieldNumber);
      if (section.has_deleted()) note(Section::kDeletedFieldNumber);
    }
  }
  // These calls bypass Call, which would have emptied this. Left here, their updates would be
  // credited to the user's next call.
  written_.Clear();
}

// Under either kind of new id: one that the service replaces, or one that stays.
Section* RandomUser::AddSection(const Document& document, DocumentData* edit) {
  const std::string& thread_id = document.thread_id();
  // Skips the seven characters of "temp:C:" in a temporary thread id: both "temp:C:abcd" and
  // "abcd" give "abc". The new id is then "temp:C:abc." or "temp:Cnew." with a fresh text, which
  // keeps it unique.
  const std::string root_chars = thread_id.substr(ID::IsTempId(thread_id) ? 7 : 0, 3);
  Section* const section = edit->add_sections();
  section->set_id((dice_.OneIn(2) ? "temp:C:" + root_chars : "temp:Cnew") + "." + NewText());
  section->set_position(NewText());
  return section;
}

void RandomUser::AddParagraph(const Document& document, const Sections& sections,
                              DocumentData* edit) {
  Section* const section = AddSection(document, edit);
  section->mutable_content()->mutable_text()->set_text(NewText());
  // One in three goes inside another section, whatever that section's type.
  if (!sections.empty() && dice_.OneIn(3)) {
    PutWithin(KnownId(*sections[dice_.Draw(sections.size())]), section);
  }
}

// Two rows and two columns; one cell is filled.
void RandomUser::AddTable(const Document& document, DocumentData* edit) {
  Section* const table = AddSection(document, edit);
  table->set_type(SectionEnum::TABLE_BODY_TYPE);
  // The reference to the table's id stays valid while sections are added, since a repeated message
  // field doesn't move its elements.
  for (const bool row : {true, true, false, false})
    AddRowOrColumn(document, table->id(), row, edit);
  // The list is made before FillCell adds the cell, and holds the new rows and columns, which the
  // picture's sections lack.
  FillCell({edit->mutable_sections()->pointer_begin(), edit->mutable_sections()->pointer_end()},
           edit);
}

void RandomUser::AddRowOrColumn(const Document& document, const std::string& table_id, bool row,
                                DocumentData* edit) {
  Section* const section = AddSection(document, edit);
  section->set_type(row ? SectionEnum::TABLE_ROW_TYPE : SectionEnum::TABLE_COL_TYPE);
  PutWithin(table_id, section);
}

void RandomUser::ChangeSection(const Sections& sections, DocumentData* edit) {
  if (sections.empty()) return;
  // Drawn from all of the document's sections, so a deleted one may be typed into as well.
  const Section& section = *sections[dice_.Draw(sections.size())];
  Section* const edited = edit->add_sections();
  edited->set_id(KnownId(section));
  // The editor may not have seen the newest version.
  edited->set_sequence(std::max<int64_t>(0, section.sequence() - dice_.Draw(2)));
  edited->mutable_content()->mutable_text()->set_text(NewText());
  if (dice_.OneIn(4)) edited->set_position(NewText());
  if (dice_.OneIn(8)) edited->set_deleted(true);
}

void RandomUser::FillCell(const Sections& sections, DocumentData* edit) {
  const Sections rows = OfType(sections, SectionEnum::TABLE_ROW_TYPE);
  const Sections columns = OfType(sections, SectionEnum::TABLE_COL_TYPE);
  if (rows.empty() || columns.empty()) return;
  const Section& row = *rows[dice_.Draw(rows.size())];
  const std::vector<Section>& filled = picture_->Cells(row.id());
  Section* const cell = edit->add_sections();
  cell->mutable_content()->mutable_text()->set_text(NewText());
  // Half of the time a cell that the picture shows is overwritten, under its own id and sequence;
  // otherwise a cell is addressed by row and column.
  if (!filled.empty() && dice_.OneIn(2)) {
    const Section& shown = filled[dice_.Draw(filled.size())];
    cell->set_id(shown.id());
    cell->set_sequence(shown.sequence());
    return;
  }
  // KnownId may roll anew at each call, so each id is kept for both uses. Row "r" and column "c"
  // give the cell "temp:s:r;c" with the parents "r" and "c".
  const std::string row_id = KnownId(row);
  const std::string column_id = KnownId(*columns[dice_.Draw(columns.size())]);
  cell->set_id("temp:s:" + row_id + ";" + column_id);
  cell->mutable_parents()->add_ids(row_id);
  cell->mutable_parents()->add_ids(column_id);
}

}  // namespace syncer::testing
