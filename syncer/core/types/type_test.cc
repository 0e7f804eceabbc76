/*
 * Checks that the parts of the type table agree with each other and that objects are read the same
 * way through their class and by field number. The first test runs over all types from
 * Type::ForEach; the others pin down the walk's order, the matching of ids to classes and the
 * special rules for sections. A last test covers the order of parcel versions.
 */
#include "syncer/core/types/type.h"

#include <gmock/gmock.h>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/parcel_type.h"
#include "testing/test_store.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::TestId;

TEST(TypeTest, EveryKindHasItsClassAndList) {
  // Starts below zero so that a type numbered 0 would pass the check for ascending order too.
  int last = -1;
  int kinds = 0;
  Type::ForEach([&](const Type& type) {
    SCOPED_TRACE(proto::id::Type_Name(type.type()));
    EXPECT_TRUE(proto::id::Type_IsValid(type.type()));
    EXPECT_GT(type.type(), last);
    last = type.type();
    // From here up only validity and order are checked, since FitsId refuses these types.
    if (type.type() >= 62) return;

    const std::string id = TestId(type.type(), 1);
    Payload payload;
    Object* const object = AddObjectForId(&payload, id);
    const std::unique_ptr<Object> message = type.NewMessage();
    // A type has both a payload list and a message class, or neither. The assertion leaves only
    // the lambda, so the remaining types are still visited.
    ASSERT_EQ(object == nullptr, message == nullptr);
    if (object == nullptr) return;
    ++kinds;
    EXPECT_EQ(object->GetDescriptor(), message->GetDescriptor());
    EXPECT_TRUE(FitsId(id, *object));

    // The typed and the general accessors agree, and the walk finds the object.
    object->GetReflection()->SetString(object, object->GetDescriptor()->FindFieldByNumber(1), id);
    // Writes by field number, while the two checks below read through the strategy's class, so a
    // wrong number in either place shows up.
    type.MarkForResync(object);
    EXPECT_EQ(type.part_checksum(*object), 666);
    EXPECT_EQ(type.modality(*object), 666);
    // The visitor returns false, so a false result also proves that it was called: a walk that
    // finds nothing returns true.
    EXPECT_FALSE(ForEachObject(payload, [&](const std::string& visited_id, const Type& visited_type,
                                            const Object& visited) {
      EXPECT_EQ(visited_id, id);
      EXPECT_EQ(visited_type.type(), type.type());
      EXPECT_EQ(&visited, object);
      return false;
    }));
  });
  EXPECT_EQ(last, 81);
  // The number of rows in kKinds; a new kind raises it.
  EXPECT_EQ(kinds, 23);
}

TEST(TypeTest, WalksFolderObjectsBeforeFolders) {
  Payload payload;
  // Filled in another order than the expected one, and without ids: the order and the types come
  // from the table alone.
  payload.add_folders();
  payload.add_folder_objects();
  payload.add_folder_objects();
  payload.add_threads();
  std::vector<proto::id::Type> types;
  EXPECT_TRUE(ForEachObject(payload, [&](const std::string&, const Type& type, const Object&) {
    types.push_back(type.type());
    return true;
  }));
  EXPECT_THAT(types, ElementsAre(proto::id::THREAD, proto::id::FOLDER_OBJECT,
                                 proto::id::FOLDER_OBJECT, proto::id::FOLDER));
}

TEST(TypeTest, ObjectsMustFitTheirIds) {
  EXPECT_FALSE(FitsId(TestId(proto::id::USER, 1), Thread()));
  EXPECT_FALSE(FitsId("who knows", Thread()));
  EXPECT_FALSE(FitsId("", Thread()));
  EXPECT_FALSE(FitsId("s:row;col", Section()));
  EXPECT_FALSE(FitsId("navigation:1", Thread()));
  // A temporary id carries its type as well, so it can be matched to a class.
  EXPECT_TRUE(FitsId("temp:C:1234", Section()));
  EXPECT_TRUE(FitsId(TestId(proto::id::USER_SESSION, 1), Thread()));  // no class to compare with

  Payload payload;
  for (const char* const id : {"who knows", "s:row;col", "navigation:1"}) {
    EXPECT_EQ(AddObjectForId(&payload, id), nullptr) << id;
  }
  // Even an empty list element takes bytes for its tag and length, so zero shows that nothing was
  // appended.
  EXPECT_EQ(payload.ByteSizeLong(), 0);
}

TEST(TypeTest, ReadsHeaders) {
  Thread thread;
  thread.set_id("abcde");
  EXPECT_EQ(Type::Get(thread)->type(), -1);
  thread.set_id(TestId(proto::id::THREAD, 1));
  // The first strategy reads through the Thread class, the second by field number, as USER_SESSION
  // has no class. Both must give the same answers.
  for (const std::unique_ptr<Type>& type :
       {Type::Get(proto::id::THREAD), Type::Get(proto::id::USER_SESSION)}) {
    EXPECT_EQ(type->root_id(thread), thread.id());
    EXPECT_FALSE(type->dirty(thread));
    EXPECT_FALSE(type->pending(thread));
  }
  thread.set_root_id("root");
  thread.set_sequence(7);
  thread.set_temp_id("temp");
  thread.set_deleted(true);
  thread.set_is_guest(true);
  thread.add_dirty(6);
  thread.add_pending(7);
  for (const std::unique_ptr<Type>& type :
       {Type::Get(proto::id::THREAD), Type::Get(proto::id::USER_SESSION)}) {
    EXPECT_EQ(type->root_id(thread), "root");
    EXPECT_EQ(type->sequence(thread), 7);
    EXPECT_EQ(type->temp_id(thread), "temp");
    EXPECT_TRUE(type->deleted(thread));
    EXPECT_TRUE(type->is_guest(thread));
    EXPECT_TRUE(type->dirty(thread));
    EXPECT_TRUE(type->pending(thread));
  }
}

TEST(TypeTest, SectionsBelongToTheirThread) {
  Section section;
  section.set_id("temp:C:1234");
  section.set_root_id("root");
  section.set_thread_id("thread");
  section.set_part_checksum(5);
  // The root_id set above loses to thread_id.
  EXPECT_EQ(Type::Get(section)->root_id(section), "thread");
  EXPECT_EQ(Type::Get(section)->part_checksum(section), 5);
  section.set_is_antimatter_section(true);
  EXPECT_EQ(Type::Get(section)->part_checksum(section), 0);
  const std::unique_ptr<Type> cell = Type::Get("s:row;col");
  EXPECT_EQ(cell->root_id(section), "");
  // The antimatter flag is still set, but only the strategy for sections turns the checksum into
  // 0.
  EXPECT_EQ(cell->part_checksum(section), 5);
}

TEST(ParcelTypeTest, OrdersVersionsAsNumbers) {
  const std::unique_ptr<ParcelType> type = ParcelType::Get(Parcel::THUMBNAIL);
  // Listed in ascending order: shorter versions come first, and equal lengths compare as text, so
  // "b" is before "10" and "ab" before "100".
  const std::vector<std::string> versions = {"", "9", "b", "10", "11", "ab", "100"};
  for (size_t i = 0; i < versions.size(); ++i) {
    for (size_t j = 0; j < versions.size(); ++j) {
      // Where i equals j the result must be false, so this is a strict order.
      EXPECT_EQ(type->Compare(versions[i], versions[j]), i < j) << versions[i] << versions[j];
    }
  }
  EXPECT_EQ(ParcelType::Get(static_cast<Parcel_Type>(1)), nullptr);
}

}  // namespace
}  // namespace syncer
