/*
 * Checks the presentation that sections get from their surroundings. The first test runs a table
 * of small documents through the annotation data source, so it needs nothing stored. The second
 * goes through a database to show that the stored order counts, and the third covers the sections
 * in a message's annotation. Results are compared as text after Presentation has removed the input
 * fields, so a field that is unset differs from one set to false.
 */
#include "syncer/core/section_resolver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/database.h"
#include "testing/from_text.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

struct Case {
  const char* name;
  const char* sections;  // the first field of each is its id, a single letter
  const char* id;        // of the section to resolve
  const char* resolved;  // its presentation fields
};

// Every document begins with a checklist and a table.
constexpr char kParents[] =
    "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
    "sections { id: 'T' type: TABLE_BODY_TYPE }";

// Builds an item of the checklist 'L'. The pieces join as adjacent string literals, so the id and
// the extra fields must be literals too, while the indentation is a bare number that # turns into
// text.
#define ITEM(id, indentation, more)                                                      \
  "sections { id: '" id "' parents { ids: 'L' } attributes { indentation: " #indentation \
  " } " more " }"
// Builds a column of the table 'T'.
#define COLUMN(id, more) \
  "sections { id: '" id "' type: TABLE_COL_TYPE parents { ids: 'T' } " more " }"

// The two parents take indexes 0 and 1, so a case's own sections start at 2. Under "two parents"
// the same list is named twice, because the number of parents decides and not whether they differ.
// Under "another list's item" the neighbour is indented deeper but has no parent 'L', so the
// header flag stays unset, while an equally indented item of the same list sets it to false. The
// column whose table 'X' doesn't exist gets no number and, not being text, no font.
const Case kCases[] = {
    {"unknown", "", "a", "font: H1_FONT"},
    {"plain text", "sections { id: 'a' }", "a", "font: BODY_FONT"},
    {"heading", "sections { id: 'a' style: TEXT_H3_STYLE }", "a", "uppercase: true font: H3_FONT"},
    {"quote", "sections { id: 'a' style: TEXT_BLOCKQUOTE_STYLE }", "a", "font: PULL_QUOTE_FONT"},
    {"two parents", "sections { id: 'a' parents { ids: 'L' ids: 'L' } }", "a", "font: BODY_FONT"},
    {"last item", ITEM("a", 0, ""), "a", "in_checklist: true font: BODY_FONT"},
    {"list header", ITEM("a", 0, "") ITEM("b", 1, ""), "a",
     "in_checklist: true is_list_header: true font: BODY_BOLD_FONT"},
    {"item beside another", ITEM("a", 1, "") ITEM("b", 1, ""), "a",
     "in_checklist: true is_list_header: false font: BODY_FONT"},
    {"deleted items don't count", ITEM("a", 0, "") ITEM("b", 0, "deleted: true") ITEM("c", 1, ""),
     "a", "in_checklist: true is_list_header: true font: BODY_BOLD_FONT"},
    {"another list's item", ITEM("a", 0, "") "sections { id: 'b' attributes { indentation: 1 } }",
     "a", "in_checklist: true font: BODY_FONT"},
    {"first column", COLUMN("a", ""), "a", "table_col_number: 0"},
    {"column after unnumbered ones",
     COLUMN("a", "table_col_number: 3") COLUMN("b", "") COLUMN("c", ""), "c",
     "table_col_number: 5"},
    {"column after the largest number", COLUMN("a", "table_col_number: 2147483647") COLUMN("b", ""),
     "b", "table_col_number: 2147483647"},
    {"column without its table", "sections { id: 'a' type: TABLE_COL_TYPE parents { ids: 'X' } }",
     "a", ""},
    {"table header",
     COLUMN("a",
            "table_col_number: 2 content { table_column { width: 8 } }") "sections { id: 'b' "
                                                                         "style: TEXT_H3_STYLE "
                                                                         "parents { ids: 'a' } }",
     "b", "font: H3_FONT is_table_header: true table_col_number: 2 table_col_width: 8"},
    {"table header with a number of its own",
     COLUMN("a", "table_col_number: 2") "sections { id: 'b' parents { ids: 'a' } attributes { "
                                        "column_number: 4 } }",
     "b", "font: H3_FONT is_table_header: true table_col_number: 4 table_col_width: 6"},
};

// Leaves only what the resolver works out.
std::string Presentation(const Section& section) {
  Section presentation = section;
  const auto* const reflection = section.GetReflection();
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  reflection->ListFields(section, &fields);
  // The fields are listed from the original while the copy is cleared, so the list stays valid.
  // Fields numbered 200 and above are the ones compared.
  for (const auto* const field : fields) {
    if (field->number() < 200) reflection->ClearField(&presentation, field);
  }
  return presentation.ShortDebugString();
}

TEST(SectionResolverTest, SectionsLookAsTheirNeighboursMakeThem) {
  // Needs no content, since the source passed to ResolveSection supplies every section.
  const Database database;
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const DocumentData document = FromText<DocumentData>(kParents + std::string(c.sections));
    const MessageAnnotationSectionsResolveDataSource source(&document.sections());
    Section section;
    // The "unknown" case: the section isn't in the document, so the font set here must come
    // through untouched.
    if (!source.ReadSection(c.id, &section)) {
      // Only text sections get these leftovers: the resolver clears the capitals for no other
      // type, so a column would keep them and fail the comparison.
      section = FromText<Section>(std::string("font: H1_FONT id: '") + c.id + "'");
    } else if (section.type() == proto::section::Section::TEXT_TYPE) {
      // What an earlier resolution found doesn't stay.
      section.set_in_checklist(true);
      section.set_is_list_header(true);
      section.set_uppercase(true);
    }
    database.ResolveSection(&section, source);
    EXPECT_EQ(Presentation(section), c.resolved);
  }
}

// The sections are stored as 9, 1, 2, but their position paths put them in the order 9, 2, 1.
// Section 2 has no indentation and is followed by section 1 with indentation 1, which makes it a
// header. Taken by id or by time of storing, it would come last and head nothing.
TEST(SectionResolverTest, AStoredDocumentIsTakenInOrder) {
  TestDatabase database;
  const auto store = [&](int number, const std::string& more) {
    database.Store(FromText<Section>("id: '" + TestId(proto::id::SECTION, number) +
                                     "' document_id: 'document' " + more));
  };
  const std::string list = "parents { ids: '" + TestId(proto::id::SECTION, 9) + "' } ";
  store(9, "position_path: 'a' type: LIST_TYPE style: LIST_CHECKLIST_STYLE");
  store(1, "position_path: 'c' attributes { indentation: 1 } " + list);
  store(2, "position_path: 'b' " + list);
  Section section;
  ASSERT_TRUE(database->LoadObject(TestId(proto::id::SECTION, 2), &section, false));
  // This overload reads the document's order from the database by the section's document_id.
  database->ResolveSection(&section);
  EXPECT_EQ(Presentation(section), "in_checklist: true is_list_header: true font: BODY_BOLD_FONT");
}

// Each of the two lists holds one section, and both must be resolved although they use separate
// sources.
TEST(SectionResolverTest, AnAnnotationsSectionsAreResolvedAmongThemselves) {
  const Database database;
  const std::string snippet =
      "snippet { sections { id: 'a' } abbreviated_sections { id: 'b' style: TEXT_H1_STYLE } }";
  auto message =
      FromText<syncer::Message>("annotation { is_last_for_annotation: true " + snippet + " }");
  database.ResolveMessageAnnotationSections(&message);
  EXPECT_EQ(Presentation(message.annotation().snippet().sections(0)), "font: BODY_FONT");
  EXPECT_EQ(Presentation(message.annotation().snippet().abbreviated_sections(0)), "font: H1_FONT");
  // One message lacks the flag and the other has no annotation at all.
  for (const std::string& annotation : {"annotation { " + snippet + " }", std::string()}) {
    const auto other = FromText<syncer::Message>(annotation);
    auto resolved = other;
    database.ResolveMessageAnnotationSections(&resolved);
    // Comparing the full text would also reveal an empty annotation or snippet created along the
    // way.
    EXPECT_EQ(resolved.DebugString(), other.DebugString());
  }
}

}  // namespace
}  // namespace syncer::testing
