/*
 * Checks that an object's fields decide which lists it is in, where it stands in them, and which
 * lists are reported as changed. Tables hold the objects as protobuf text, which Make turns into
 * messages. The first test writes successive versions of one object to one store and compares its
 * lists after each. The second writes several objects and compares the order of one list. The
 * third hands an object straight to Changes, with no store at all. Results are compared element by
 * element, so the order within a table row counts.
 */
#include <gmock/gmock.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/type.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAreArray;

// Some lists depend on who is signed in: a workgroup member with this user_id is in
// Workgroup/joined and WorkgroupMember/W, one with 'colleague' only in the latter.
const std::string kUser = TestId(proto::id::USER, 0);  // the signed-in one

// Builds an object from its kind, a number for its id, and text for the rest. The result of the
// parser is checked with EXPECT because gtest's ASSERT macros need a function that returns void.
// After a misspelt field the test therefore goes on with an incomplete object, and the failure
// prints the text.
std::unique_ptr<Object> Make(proto::id::Type kind, int number, const std::string& fields) {
  std::unique_ptr<Object> object = Type::Get(kind)->NewMessage();
  google::protobuf::TextFormat::Parser parser;
  // Merging, unlike parsing, lets a singular field appear twice, and the last value wins. The
  // section row relies on it: position_path 'a' from the kind, followed by 'b' from a version,
  // gives 'b'.
  EXPECT_TRUE(parser.MergeFromString("id: '" + TestId(kind, number) + "' " + fields, object.get()))
      << fields;
  return object;
}

struct Version {
  std::string fields;
  // Sorted by name for the first test, which collects the names in a std::set: Thread/all, then
  // Thread/channel/all, then Thread/homepage. The third test compares them with the order in which
  // Changes reports them.
  std::vector<std::string> lists;  // in order
};

// Each row gets a new store in the first test, while its versions share one. Moving a version
// therefore changes which leftovers that test can find.
struct Kind {
  proto::id::Type type;
  // Put in front of each version's text, so it has to end in a space. A version can override a
  // singular field given here, but can't unset it.
  std::string fields;  // of all versions
  std::vector<Version> versions;
};

// Compare neighbouring versions to see what a field does. A thread with inbox_position 5 is in
// Thread/all and Thread/homepage. With self_is_member in workgroup OWN, Thread/homepage gives way
// to Thread/workgroup/OWN, while a workgroup without that mark changes nothing. Deleting doesn't
// empty every row: a deleted thread with shared_with_me stays in Thread/shared, and a deleted
// section stays in Section/D if it has both CONTROL_CLASS and CONTROL_HIGHLIGHT_TYPE.
const Kind kKinds[] = {
    {proto::id::THREAD,
     "created_usec: 3 member_added_usec: 4 ",
     {{"", {}},
      {"inbox_position: 5", {"Thread/all", "Thread/homepage"}},
      {"inbox_position: 6 starred: true", {"Thread/all", "Thread/homepage", "Thread/starred"}},
      {"inbox_position: 5 unread_count: 1", {"Thread/all", "Thread/homepage", "Thread/unread"}},
      {"inbox_position: 5 personal: true", {"Thread/all", "Thread/homepage", "Thread/private"}},
      {"inbox_position: 5 author_id: '" + kUser + "'",
       {"Thread/all", "Thread/created", "Thread/homepage"}},
      {"inbox_position: 5 thread_class: CHANNEL author_id: '" + kUser + "'",
       {"Thread/all", "Thread/channel/affinity", "Thread/homepage"}},
      {"inbox_position: 5 is_chat_channel: true",
       {"Thread/all", "Thread/channel/all", "Thread/homepage"}},
      {"inbox_position: 5 thread_class: TWO_PERSON_CHAT",
       {"Thread/all", "Thread/homepage", "Thread/messages/all"}},
      {"inbox_position: 5 thread_class: GROUP_CHAT unread_count: 1",
       {"Thread/all", "Thread/homepage", "Thread/messages/all", "Thread/messages/unread",
        "Thread/unread"}},
      {"inbox_position: 5 workgroup_entities { workgroup_id: 'OTHERS' }",
       {"Thread/all", "Thread/homepage"}},
      {"inbox_position: 5 workgroup_entities { workgroup_id: 'OWN' self_is_member: true } "
       "workgroup_entities { workgroup_id: 'OTHERS' }",
       {"Thread/all", "Thread/workgroup/OWN"}}}},
    // What the inbox hides may still be found elsewhere.
    {proto::id::THREAD,
     "starred: true unread_count: 1 thread_class: CHANNEL is_chat_channel: true "
     "shared_with_me: true workgroup_entities { workgroup_id: 'OWN' self_is_member: true } ",
     {{"", {"Thread/channel/affinity", "Thread/shared", "Thread/workgroup/OWN"}},
      {"inbox_position: 5 notification_level: HIDDEN",
       {"Thread/channel/affinity", "Thread/shared", "Thread/workgroup/OWN"}},
      {"inbox_position: 5 notification_settings { show_in_inbox: false }",
       {"Thread/channel/affinity", "Thread/shared", "Thread/workgroup/OWN"}},
      {"inbox_position: 5 is_guest: true", {"Thread/channel/affinity", "Thread/shared"}},
      {"inbox_position: 5 deleted: true", {"Thread/shared"}}}},
    {proto::id::SECTION,
     "document_id: 'D' position_path: 'a' ",
     {{"parents { ids: 'P' ids: 'Q' }", {"Section/D", "Section/child/P", "Section/child/Q"}},
      {"position_path: 'b' parents { ids: 'Q' }", {"Section/D", "Section/child/Q"}},
      {"deleted: true parents { ids: 'Q' }", {}},
      {"deleted: true type: CONTROL_HIGHLIGHT_TYPE", {}},
      {"deleted: true section_class: CONTROL_CLASS type: CONTROL_HIGHLIGHT_TYPE", {"Section/D"}}}},
    {proto::id::MESSAGE,
     "thread_id: 'T' ",
     {{"", {"Message/T", "Message/message/T"}},
      {"type: RENAME_DOCUMENT", {"Message/T"}},
      {"annotation { id: 'A' is_last_for_annotation: true }",
       {"Message/T", "Message/annotation/A", "Message/message/T"}},
      {"annotation { id: 'A' is_last_for_annotation: false }",
       {"Message/annotation/A", "Message/message/T"}},
      {"annotation { id: 'A' is_last_for_annotation: true is_feedback_sticker_response: true }",
       {"Message/annotation/A", "Message/message/T"}},
      {"deleted: true annotation { id: 'A' is_last_for_annotation: true }", {}}}},
    {proto::id::THREAD_MEMBER,
     "thread_id: 'T' ",
     {{"level: EDITOR", {"ThreadMember/T"}},
      {"level: EDITOR disabled: true", {}},
      {"level: REMOVED", {}},
      {"level: EDITOR deleted: true", {}}}},
    {proto::id::INVITED_THREAD_MEMBER,
     "thread_id: 'T' ",
     {{"", {"InvitedThreadMember/T"}}, {"level: JOINED", {}}, {"deleted: true", {}}}},
    {proto::id::FOLDER,
     "",
     {{"", {"Folder/affinity"}},
      {"is_root_shared_folder: true deleted: true", {"Folder/affinity", "Folder/standard/shared"}},
      {"is_root_shared_folder: true folder_class: DESKTOP", {"Folder/standard/shared"}},
      {"is_root_shared_folder: true inaccessible: true", {}}}},
    {proto::id::FOLDER_MEMBER,
     "folder_id: 'F' ",
     {{"", {"FolderMember/F"}},
      {"disabled: true", {}},
      {"level: REMOVED", {}},
      {"deleted: true", {}}}},
    {proto::id::INVITED_FOLDER_MEMBER,
     "folder_id: 'F' ",
     {{"", {"InvitedFolderMember/F"}}, {"level: REMOVED", {}}, {"deleted: true", {}}}},
    {proto::id::FOLDER_OBJECT,
     "folder_id: 'F' object_id: 'O' ",
     {{"position: 'a'", {"FolderObject/folder/F", "FolderObject/object/O"}},
      {"position: 'b'", {"FolderObject/folder/F", "FolderObject/object/O"}},
      {"", {"FolderObject/object/O"}},
      {"position: 'a' deleted: true", {}}}},
    {proto::id::FOLDER_WORKGROUP,
     "folder_id: 'F' workgroup_id: 'W' ",
     {{"", {"FolderWorkgroup/folder/F", "FolderWorkgroup/workgroup/W"}}, {"deleted: true", {}}}},
    {proto::id::CONTACT,
     "",
     {{"affinity: 0.5", {"Contact/affinity"}},
      {"affinity: 0.6", {"Contact/affinity"}},
      {"disabled: true", {}},
      {"robot: true", {}},
      {"deleted: true", {}}}},
    {proto::id::SIGNAL,
     "",
     {{"", {"Signal/all"}},
      {"thread_id: 'T'", {"Signal/all", "Signal/thread/T"}},
      {"thread_id: 'T' deleted: true", {}}}},
    {proto::id::USER_REQUEST,
     "",
     {{"", {"UserRequest/all"}}, {"user_response: ACCEPT", {}}, {"deleted: true", {}}}},
    {proto::id::WORKGROUP, "", {{"", {"Workgroup/all"}}, {"deleted: true", {}}}},
    {proto::id::WORKGROUP_MEMBER,
     "workgroup_id: 'W' ",
     {{"user_id: 'colleague'", {"WorkgroupMember/W"}},
      {"user_id: '" + kUser + "'", {"Workgroup/joined", "WorkgroupMember/W"}},
      {"user_id: '" + kUser + "' disabled: true", {}},
      {"user_id: '" + kUser + "' level: REMOVED", {}},
      {"user_id: '" + kUser + "' deleted: true", {}}}},
    {proto::id::COMPANY_MEMBER,
     "company_id: 'C' ",
     {{"", {"CompanyMember/C"}},
      {"disabled: true", {"CompanyMember/disabled/C"}},
      {"disabled: true level: REMOVED", {}},
      {"deleted: true", {}}}},
    {proto::id::INVITED_COMPANY_MEMBER,
     "company_id: 'C' ",
     {{"", {"InvitedCompanyMember/C"}}, {"level: JOINED", {}}, {"deleted: true", {}}}},
    {proto::id::ELEMENT_CONFIG,
     "",
     {{"", {"ElementConfig/all"}}, {"disabled: true", {}}, {"deleted: true", {}}}},
};

// Each version replaces the one before, which must leave nothing behind.
TEST(TypesListsTest, AnObjectIsInTheListsThatItsFieldsSay) {
  for (const Kind& kind : kKinds) {
    // Shared by the versions of a kind. They all have the id with number 1, so each write has to
    // take away the entries of the one before.
    TestStore store;
    // Grows with each version and is never cleared, so that a list which the object has left is
    // still looked at. The fourth version of the first kind isn't starred any more; Thread/starred
    // is known from the third, and an entry left there shows up below.
    std::set<std::string> known_lists;
    for (const Version& version : kind.versions) {
      SCOPED_TRACE(proto::id::Type_Name(kind.type) + " " + kind.fields + version.fields);
      // Made anew for each write, so that the report holds what this write touched and nothing
      // from earlier ones.
      Changes changes(Changes::kServiceAnswer);
      ASSERT_TRUE(
          store.storage->Write(*Make(kind.type, 1, kind.fields + version.fields), &changes));
      ChangesData reported;
      changes.Serialize(&reported, true);
      for (const auto& index : reported.indexes()) known_lists.insert(index.index_id());

      std::vector<std::string> lists;
      for (const std::string& list : known_lists) {
        // Adds the name once for each id in the list. An object left under its old position as
        // well as its new one, say 5 and 6, gives the name twice and fails the comparison.
        lists.insert(lists.end(), store.Ids(list).size(), list);
      }
      EXPECT_THAT(lists, ElementsAreArray(version.lists));
      size_t entries = 0;
      // Counts the entries of all lists in the store. An entry in a list that was never reported
      // escapes the check above, as known_lists lacks its name, but here it makes entries larger
      // than the number of lists found.
      ScanPrefix(store.db.get(), kIndexPrefix, [&](const leveldb::Slice&, const leveldb::Slice&) {
        ++entries;
        return true;
      });
      EXPECT_EQ(entries, lists.size()) << "some are in lists that weren't reported";
    }
  }
}

TEST(TypesListsTest, ListsHaveTheirOrder) {
  // The common fields may stop after a field's name, and each object then gives just the value:
  // "inbox_position: " and "300" make one field.
  struct Case {
    std::string list;
    proto::id::Type type;
    std::string fields;                // of all objects
    std::vector<std::string> objects;  // the first one first
  };
  const std::string created = "inbox_position: 1 author_id: '" + kUser + "' created_usec: ";
  // Directions differ. Threads, affinities and signals start with the highest value, messages and
  // user requests with the lowest. Sections go up by position_path, 'a' before 'a-b'; a folder's
  // objects go down by position, 'ab' before 'a'. A shared thread without member_added_usec comes
  // last. In Thread/workgroup/W the thread with both positions stands where its inbox_position of
  // 5 puts it, between 9 and 3, and not where 10 would.
  const Case cases[] = {
      {"Thread/all", proto::id::THREAD, "inbox_position: ", {"300", "2"}},
      {"Thread/created", proto::id::THREAD, created, {"300", "2"}},
      {"Thread/shared",
       proto::id::THREAD,
       "shared_with_me: true ",
       {"member_added_usec: 300", "member_added_usec: 2", ""}},
      {"Thread/channel/affinity",
       proto::id::THREAD,
       "thread_class: CHANNEL affinity: ",
       {"10", "0.5", "0.25", "-1"}},
      {"Thread/workgroup/W",
       proto::id::THREAD,
       "workgroup_entities { workgroup_id: 'W' self_is_member: true } ",
       {"workgroup_inbox_position: 9", "inbox_position: 5 workgroup_inbox_position: 10",
        "workgroup_inbox_position: 3"}},
      {"Section/D",
       proto::id::SECTION,
       "document_id: 'D' ",
       {"position_path: 'a'", "position_path: 'a-b'", "position_path: 'b'"}},
      {"Message/T", proto::id::MESSAGE, "thread_id: 'T' created_usec: ", {"2", "300"}},
      {"FolderObject/folder/F",
       proto::id::FOLDER_OBJECT,
       "folder_id: 'F' position: ",
       {"'b'", "'ab'", "'a'"}},
      {"Folder/affinity", proto::id::FOLDER, "affinity: ", {"10", "0.5"}},
      {"Contact/affinity", proto::id::CONTACT, "affinity: ", {"10", "0.5"}},
      {"Workgroup/all", proto::id::WORKGROUP, "affinity: ", {"10", "0.5"}},
      {"Signal/all", proto::id::SIGNAL, "display_usec: ", {"300", "2"}},
      {"UserRequest/all", proto::id::USER_REQUEST, "created_usec: ", {"2", "300"}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.list);
    TestStore store;
    std::vector<std::string> ids;
    int number = 9;  // downwards: the ids alone would give another order
    for (const std::string& object : c.objects) {
      ids.push_back(TestId(c.type, number));
      Changes changes(Changes::kServiceAnswer);
      // The number goes down only here, after the id was noted above, as both must use the same
      // one. For Thread/all, "300" gets 9 and "2" gets 8.
      ASSERT_TRUE(store.storage->Write(*Make(c.type, number--, c.fields + object), &changes));
    }
    EXPECT_EQ(store.Ids(c.list), ids);
  }
}

// An object that was downloaded on its own tells which lists show it.
TEST(TypesListsTest, ListsAreRefreshedInPlace) {
  // These are not the lists that a write gives. The thread has no inbox_position, yet Thread/all
  // and Thread/homepage are named, while Thread/starred is not, though it is starred. The
  // section's Section/child/P is left out, the folder names no list, and the company member names
  // the disabled list too, though it isn't disabled.
  const Kind kinds[] = {
      {proto::id::THREAD,
       "starred: true unread_count: 1 ",
       {{"thread_class: GROUP_CHAT",
         {"Thread/all", "Thread/homepage", "Thread/messages/all", "Thread/messages/unread",
          "Thread/unread"}}}},
      {proto::id::SECTION, "document_id: 'D' parents { ids: 'P' } ", {{"", {"Section/D"}}}},
      {proto::id::FOLDER, "", {{"", {}}}},
      {proto::id::COMPANY_MEMBER,
       "company_id: 'C' ",
       {{"", {"CompanyMember/C", "CompanyMember/disabled/C"}}}},
  };
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(proto::id::Type_Name(kind.type));
    Changes changes(Changes::kServiceAnswer);
    // Only the first version is used, so each kind here needs at least one.
    const Version& version = kind.versions[0];
    // Nothing is written: the lists come from the object as given and not from entries that were
    // added or removed.
    changes.AddObject(*Type::Get(kind.type), *Make(kind.type, 1, kind.fields + version.fields),
                      true);
    ChangesData reported;
    changes.Serialize(&reported, true);
    std::vector<std::string> lists;
    for (const auto& index : reported.indexes()) {
      EXPECT_TRUE(index.in_place());
      lists.push_back(index.index_id());
    }
    EXPECT_THAT(lists, ElementsAreArray(version.lists));
  }
}

}  // namespace
}  // namespace syncer::testing
