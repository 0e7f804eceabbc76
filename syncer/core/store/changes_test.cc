/*
 * Exercises a change set as a step of work fills it: objects, list entries, temporary ids, parcels
 * and cell rows go in, then the tests read back ids, copied data, the emptiness answer, the log
 * line and the serialized forms. What is recorded and what is copied are checked apart, since an
 * object's id can be noted without its data. Two helpers build small records and add them through
 * their own type strategy. The timing test runs on a settable clock, so its durations are exact.
 */
#include "syncer/core/store/changes.h"

#include <gmock/gmock.h>

#include "syncer/core/types/type.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::TestId;

// With dirty set, field number 6 goes on the record's dirty list; the field itself stays unset,
// because the mark alone is what the tests need.
template <typename Record>
Record Make(proto::id::Type type, int number, bool dirty = false) {
  Record record;
  record.set_id(TestId(type, number));
  if (dirty) record.add_dirty(6);
  return record;
}

// Looks the type up from the object itself, so a test can't pair a record with the wrong strategy.
void Add(Changes* changes, const Object& object) {
  changes->AddObject(*Type::Get(object), object, false);
}

TEST(ChangesTest, CopiesObjectsByPolicy) {
  struct Case {
    Changes::CachePolicy policy;
    int threads, clean_messages, dirty_messages, clean_sections, dirty_sections;
  };
  // The thread is clean, yet each policy copies it; dirty messages and sections are copied under
  // each policy too. The policies differ in the clean ones: the first row expects 1 thread, 1
  // message and 1 section, the last 1, 2 and 2.
  for (const Case& expected : {Case{Changes::CachePolicy::kStartupTypes, 1, 0, 1, 0, 1},
                               Case{Changes::CachePolicy::kAllButSections, 1, 1, 1, 0, 1},
                               Case{Changes::CachePolicy::kAll, 1, 1, 1, 1, 1}}) {
    Changes changes(Source::LISTEN);
    changes.set_cache_policy(expected.policy);
    Add(&changes, Make<Thread>(proto::id::THREAD, 1));
    Add(&changes, Make<Message>(proto::id::MESSAGE, 1));
    Add(&changes, Make<Message>(proto::id::MESSAGE, 2, true));
    Add(&changes, Make<Section>(proto::id::SECTION, 1));
    Add(&changes, Make<Section>(proto::id::SECTION, 2, true));
    // The policy limits the copies, not the ids: five objects were added, so five ids are expected
    // even where three are copied.
    EXPECT_EQ(changes.ids().size(), 5);
    EXPECT_EQ(changes.data().threads_size(), expected.threads);
    EXPECT_EQ(changes.data().messages_size(), expected.clean_messages + expected.dirty_messages);
    EXPECT_EQ(changes.data().sections_size(), expected.clean_sections + expected.dirty_sections);
  }
}

TEST(ChangesTest, LaterWriteRefreshesTheCopy) {
  Changes changes(Source::LISTEN);
  Thread thread = Make<Thread>(proto::id::THREAD, 1);
  thread.set_title("old");
  Message message = Make<Message>(proto::id::MESSAGE, 1);
  Add(&changes, thread);
  Add(&changes, Make<Thread>(proto::id::THREAD, 2));
  Add(&changes, message);
  // A change set goes from the thread that loads an object to those that wait for it.
  Changes copy(Source::LISTEN);
  // The assignment has to carry over whatever links an id to its place in the data. Otherwise the
  // next write of thread 1 would append a third thread instead of replacing the first.
  copy = changes;
  thread.set_title("new");
  Add(&copy, thread);
  // Now dirty, the message must be present exactly once, whether or not its clean form was copied
  // before.
  message.add_dirty(6);
  Add(&copy, message);

  // Stops the test here on a wrong size, since threads(0) below needs an element to read.
  ASSERT_EQ(copy.data().threads_size(), 2);
  EXPECT_EQ(copy.data().threads(0).title(), "new");
  EXPECT_EQ(copy.data().messages_size(), 1);
  // The two sets share no data: a write to the copy leaves the source as it was.
  EXPECT_EQ(changes.data().threads(0).title(), "old");
  // Five additions went into this history but the line counts three ids, so a rewrite isn't
  // counted again. The real clock runs here, which is why the duration is left open.
  EXPECT_THAT(copy.LogLine("X"), ::testing::StartsWith("X: 2 THREAD, 1 MESSAGE: 3 total in "));
}

TEST(ChangesTest, RefusesCells) {
  Changes changes(Source::LISTEN);
  Section cell;
  // An id of this form names a cell. Adding it must leave no trace at all, not just no copy.
  cell.set_id("s:row;col");
  Add(&changes, cell);
  EXPECT_TRUE(changes.empty(false));
}

TEST(ChangesTest, ListsNameRealIds) {
  Changes changes(Source::LISTEN);
  // The two replacements form a chain, so temp:A1 has to be followed through temp:A2 to reach
  // "real". Nothing replaces temp:A9, which therefore stays as it is.
  changes.AddTempId("temp:A1", "temp:A2");
  changes.AddTempId("temp:A2", "real");
  changes.AddIndexId("list", "temp:A1", true);
  changes.AddIndexId("list", "temp:A9", true);
  EXPECT_THAT(changes.GetIndexIds("list"), ElementsAre("real", "temp:A9"));
  EXPECT_THAT(changes.GetIndexIds("none"), IsEmpty());
}

TEST(ChangesTest, SurvivesIdsThatLeadInACircle) {
  Changes changes(Source::LISTEN);
  // An id that replaces itself is dropped on entry. The longer circle below is accepted, so there
  // it's the lookup that must come to an end.
  changes.AddTempId("temp:A1", "temp:A1");
  EXPECT_THAT(changes.temp_ids(), IsEmpty());
  changes.AddTempId("temp:A1", "temp:A2");
  changes.AddTempId("temp:A2", "temp:A1");
  changes.AddIndexId("list", "temp:A1", true);
  // Which of the two ids comes back is left open; what matters is that the call returns and the
  // entry isn't lost.
  EXPECT_EQ(changes.GetIndexIds("list").size(), 1);
}

TEST(ChangesTest, TellsWhatIsWorthSending) {
  struct Case {
    std::function<void(Changes*)> record;
    bool empty, empty_ignoring_presence;
  };
  // Temporary ids, rollout state and tombstoned rows don't make a set worth sending by themselves.
  // Presence does unless the caller ignores it, and the remaining kinds do either way.
  const std::vector<Case> cases = {
      {[](Changes*) {}, true, true},
      {[](Changes* c) { c->AddTempId("a", "b"); }, true, true},
      {[](Changes* c) { c->SetRolloutState({}); }, true, true},
      {[](Changes* c) { c->AddTombstonedRows(std::set<std::string>{"row"}); }, true, true},
      {[](Changes* c) { c->AddPresenceUser({}); }, false, true},
      {[](Changes* c) { c->AddIndexId("list", "id", true); }, false, false},
      {[](Changes* c) { c->SetIndexNotInPlace("list"); }, false, false},
      {[](Changes* c) { c->AddCellRow("d", "s", "r"); }, false, false},
      {[](Changes* c) { c->AddParcel({}); }, false, false},
      {[](Changes* c) { c->AddPendingParcel(Parcel::THUMBNAIL); }, false, false},
      {[](Changes* c) { c->set_leveldb_write_error(); }, false, false},
      {[](Changes* c) { c->set_unseen_signals_count_changed(); }, false, false},
      {[](Changes* c) { Add(c, Make<Thread>(proto::id::THREAD, 1)); }, false, false},
  };
  for (size_t i = 0; i < cases.size(); ++i) {
    // A fresh set for each case keeps one record from hiding the effect of another; the index in
    // the message tells which case failed.
    Changes changes(Source::LISTEN);
    cases[i].record(&changes);
    EXPECT_EQ(changes.empty(false), cases[i].empty) << i;
    EXPECT_EQ(changes.empty(true), cases[i].empty_ignoring_presence) << i;
  }
}

TEST(ChangesTest, SummarisesTheStep) {
  SettableClock clock;
  Changes changes(Source::LISTEN);
  changes.AddIndexId("list", "id", false);
  // List entries aren't counted, and with nothing to count the line is empty.
  EXPECT_EQ(changes.LogLine("LISTEN"), "");
  Add(&changes, Make<Message>(proto::id::MESSAGE, 1));
  Add(&changes, Make<Thread>(proto::id::THREAD, 1));
  Add(&changes, Make<Thread>(proto::id::THREAD, 2));
  // Cell rows are counted per call, not per distinct row: the same row three times gives 3, and 2
  // + 1 + 3 makes the total of 6.
  for (int i = 0; i < 3; ++i) changes.AddCellRow("d", "s", "r");
  // The clock advances in microseconds: 12500 is printed as 12.5ms, and 3000 further down as 3ms
  // without a fraction.
  clock.Advance(12500);
  EXPECT_EQ(changes.LogLine("LISTEN"),
            "LISTEN: 2 THREAD, 1 MESSAGE, 3 CELL ROW: 6 total in 12.5ms");

  // Created after the first advance, so its time starts there and the line says 3ms, not 15.5ms.
  Changes parcels(Source::GET_PARCELS);
  Parcel parcel;
  parcel.set_type(Parcel::THUMBNAIL);
  parcels.AddParcel(parcel);
  parcels.AddParcel(parcel);
  parcels.AddPendingParcel(Parcel::ELEMENT_RESOURCE_MANIFEST);
  clock.Advance(3000);
  EXPECT_EQ(parcels.LogLine("GET_PARCELS"),
            "GET_PARCELS: 2 PARCEL (2 THUMBNAIL), 1 PENDING_PARCEL (1 ELEMENT_RESOURCE_MANIFEST):"
            " 3 total in 3ms");
}

TEST(ChangesTest, TheUserInterfaceGetsManifestsAsText) {
  constexpr Parcel_Type kManifest = Parcel::ELEMENT_RESOURCE_MANIFEST;
  ElementResourceManifest manifest;
  manifest.set_resources_sequence(7);
  // Taken before the version below is set, so these bytes convert to text while the later ones
  // don't.
  const std::string good = manifest.SerializeAsString();
  // This byte isn't valid UTF-8, so the manifest can be stored but not written as text.
  manifest.set_min_api_version("\xff");
  const struct {
    Parcel_Type type;
    std::string stored;
    std::optional<std::string> shown;
  } kCases[] = {
      {kManifest, "\x0a", std::nullopt},
      {kManifest, manifest.SerializeAsString(), std::nullopt},  // parses, but has no text
      {kManifest, good, "[null,null,null,null,7]"},
      {Parcel::THUMBNAIL, good, good},
  };
  Changes changes(Source::GET_PARCELS);
  for (const auto& test : kCases) {
    Parcel parcel;
    parcel.set_type(test.type);
    parcel.set_data(test.stored);
    changes.AddParcel(parcel);
  }
  ChangesData for_js, plain;
  // Runs before the plain form is made, so the checks below also show that converting for the
  // interface leaves the stored data alone.
  changes.SerializeForJs(&for_js);
  changes.Serialize(&plain);
  for (int i = 0; i < std::ssize(kCases); ++i) {
    const Parcel& shown = for_js.data().parcels(i);
    // A manifest without text loses its data but keeps its place, so parcel i still belongs to
    // case i.
    EXPECT_EQ(shown.has_data() ? std::optional(shown.data()) : std::nullopt, kCases[i].shown) << i;
    EXPECT_EQ(plain.data().parcels(i).data(), kCases[i].stored) << i;
  }
}

}  // namespace
}  // namespace syncer
