/*
 * Works out how a section is presented from its own style, its parent and its neighbours:
 * checklist flags, column numbers and widths, font and capitals. The overloads of
 * Database::ResolveSection all end in the one that takes a data source, and the rules read other
 * sections only through that source, so stored documents and message annotations share them. That
 * overload first applies what follows from the parent and only then picks the font, which depends
 * on the header flags just set. Results are written into the section passed in; nothing is stored
 * here.
 */
#include "syncer/core/section_resolver.h"

#include <algorithm>

#include "syncer/core/base/log.h"
#include "syncer/core/base/saturated.h"
#include "syncer/core/database.h"
#include "syncer/core/store/list_names.h"

namespace syncer {

using DocumentSection = proto::section::Section;

bool DatabaseSectionsResolveDataSource::ReadSection(const std::string& id, Section* out) const {
  return database_->LoadObject(id, out, true);
}

std::string DatabaseSectionsResolveDataSource::SectionIdAt(int index) const {
  CHECK(index >= 0 && index < NumSections());
  return (*ids_)[index];
}

// The position found here is used as an index into ids_, so the map and the list must describe the
// same order.
int DatabaseSectionsResolveDataSource::IndexOfSection(const std::string& id) const {
  const auto position = positions_->find(id);
  return position == positions_->end() ? -1 : position->second;
}

int DatabaseSectionsResolveDataSource::NumSections() const {
  return static_cast<int>(ids_->size());
}

bool MessageAnnotationSectionsResolveDataSource::ReadSection(const std::string& id,
                                                             Section* out) const {
  const int index = IndexOfSection(id);
  if (index < 0) return false;
  *out = sections_->Get(index);
  return true;
}

std::string MessageAnnotationSectionsResolveDataSource::SectionIdAt(int index) const {
  return sections_->Get(index).id();
}

// Searches from the start each time; where several sections share an id, the first one counts.
int MessageAnnotationSectionsResolveDataSource::IndexOfSection(const std::string& id) const {
  const auto section = std::find_if(sections_->begin(), sections_->end(),
                                    [&](const Section& other) { return other.id() == id; });
  return section == sections_->end() ? -1 : static_cast<int>(section - sections_->begin());
}

int MessageAnnotationSectionsResolveDataSource::NumSections() const { return sections_->size(); }

namespace {

// A checklist's item heads the next one when that is indented deeper.
void ResolveListHeader(int index, const std::string& list_id,
                       const SectionsResolveDataSource& source, Section* section) {
  // The first section after this one that is readable, not deleted and of SECTION_CLASS decides
  // alone. With indentations 0 and 1 this item is a header, with 1 and 1 it isn't. If that section
  // belongs elsewhere, the search still ends and the flag stays unset rather than false.
  for (int i = index + 1; i < source.NumSections(); ++i) {
    Section next;
    if (!source.ReadSection(source.SectionIdAt(i), &next) || next.deleted() ||
        next.section_class() != DocumentSection::SECTION_CLASS) {
      continue;
    }
    const auto& parents = next.parents().ids();
    if (std::find(parents.begin(), parents.end(), list_id) != parents.end()) {
      section->set_is_list_header(section->attributes().indentation() <
                                  next.attributes().indentation());
    }
    return;
  }
}

// Counts back to the nearest column whose number is known.
int ColumnNumber(int index, const std::string& table_id, const SectionsResolveDataSource& source) {
  const int table = source.IndexOfSection(table_id);
  // A parent that could be read may still be absent from the order of a stored document.
  if (table < 0) return 0;
  int count = 0;
  for (int i = index - 1; i > table; --i) {
    Section column;
    if (!source.ReadSection(source.SectionIdAt(i), &column) ||
        column.type() != DocumentSection::TABLE_COL_TYPE) {
      continue;
    }
    // The count holds the unnumbered columns in between, and one more is added for the column
    // itself: after a column numbered 3 and one without a number, the result is 3 + 1 + 1 = 5. The
    // sum stops at the largest int instead of overflowing.
    if (column.has_table_col_number()) return SaturatedAdd(column.table_col_number(), count + 1);
    ++count;
  }
  // Without any known number, columns count from 0.
  return count;
}

// The section must have a parent id, as ids(0) is read without a check; the caller makes sure that
// there is exactly one.
void ResolveAmongSiblings(const Section& parent, int index, const SectionsResolveDataSource& source,
                          Section* section) {
  switch (parent.type()) {
    case DocumentSection::LIST_TYPE: {
      const bool checklist = parent.style() == DocumentSection::LIST_CHECKLIST_STYLE;
      section->set_in_checklist(checklist);
      if (checklist) ResolveListHeader(index, section->parents().ids(0), source, section);
      break;
    }
    case DocumentSection::TABLE_BODY_TYPE:
      if (section->type() == DocumentSection::TABLE_COL_TYPE) {
        section->set_table_col_number(ColumnNumber(index, section->parents().ids(0), source));
      }
      break;
    case DocumentSection::TABLE_COL_TYPE:
      section->set_is_table_header(true);
      // A column number in the section's own attributes wins over its column's. If neither has
      // one, the field is left as it was.
      if (section->attributes().has_column_number()) {
        section->set_table_col_number(section->attributes().column_number());
      } else if (parent.has_table_col_number()) {
        section->set_table_col_number(parent.table_col_number());
      }
      section->set_table_col_width(parent.content().table_column().width());
      break;
    default:
      break;
  }
}

// The header flags come before the style, so they must be settled first: an H3 text that heads a
// checklist gets the bold body font.
Section::Font FontOf(const Section& section) {
  if (section.is_list_header()) return Section::BODY_BOLD_FONT;
  if (section.is_table_header()) return Section::H3_FONT;
  switch (section.style()) {
    case DocumentSection::TEXT_H1_STYLE:
      return Section::H1_FONT;
    case DocumentSection::TEXT_H2_STYLE:
      return Section::H2_FONT;
    case DocumentSection::TEXT_H3_STYLE:
      return Section::H3_FONT;
    case DocumentSection::TEXT_CODE_STYLE:
      return Section::CODE_FONT;
    case DocumentSection::TEXT_BLOCKQUOTE_STYLE:
    case DocumentSection::TEXT_PULL_QUOTE_STYLE:
      return Section::PULL_QUOTE_FONT;
    default:
      return Section::BODY_FONT;
  }
}

}  // namespace

void Database::ResolveSection(Section* section, const SectionsResolveDataSource& source) const {
  const int index = source.IndexOfSection(section->id());
  // A section that the source doesn't know keeps all its earlier results.
  if (index < 0) return;
  // The flags are set again only under a list, so values from an earlier resolution have to go
  // first.
  section->clear_in_checklist();
  section->clear_is_list_header();
  Section parent;
  // With no parent or several, the neighbours have no say, but a text section still gets its font
  // below.
  if (section->parents().ids_size() == 1 &&
      source.ReadSection(section->parents().ids(0), &parent)) {
    ResolveAmongSiblings(parent, index, source, section);
  }
  if (section->type() != DocumentSection::TEXT_TYPE) return;
  section->clear_uppercase();
  section->set_font(FontOf(*section));
  // A table header shares the H3 font but is not put in capitals, even if its style is H3.
  if (!section->is_list_header() && !section->is_table_header() &&
      section->style() == DocumentSection::TEXT_H3_STYLE) {
    section->set_uppercase(true);
  }
}

void Database::ResolveSection(Section* section) const {
  std::vector<std::string> ids;
  ReadIndex(lists::kSectionsOfDocument + section->document_id(), &ids);
  std::map<std::string, int> positions;
  // If an id occurs twice in the index, its last position stays.
  for (size_t i = 0; i < ids.size(); ++i) positions[ids[i]] = static_cast<int>(i);
  ResolveSection(section, ids, positions);
}

// The source only points to the arguments, which outlive it because it lasts just for this call.
void Database::ResolveSection(Section* section, const std::vector<std::string>& ids,
                              const std::map<std::string, int>& positions) const {
  ResolveSection(section, DatabaseSectionsResolveDataSource(this, &ids, &positions));
}

void Database::ResolveMessageAnnotationSections(syncer::Message* message) const {
  if (!message->annotation().is_last_for_annotation()) return;
  // The mutable accessors create what is missing, so they come after the check; otherwise a
  // message without an annotation would gain an empty one.
  auto* snippet = message->mutable_annotation()->mutable_snippet();
  for (auto* sections : {snippet->mutable_sections(), snippet->mutable_abbreviated_sections()}) {
    const MessageAnnotationSectionsResolveDataSource source(sections);
    // Sections change in place while the source reads the same list, so a column finds the number
    // just given to the one before it: three unnumbered columns become 0, 1 and 2.
    for (Section& section : *sections) ResolveSection(&section, source);
  }
}

}  // namespace syncer
