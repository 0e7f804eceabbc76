/*
 * Checks the text and binary forms of the generated message classes. A table made from the
 * plugin's list lets two tests run through every class: one sends random messages through both
 * forms, the other damages texts and expects what was still accepted to be stable. Random messages
 * can't show a field that has moved, since writer and reader would move together, so two more
 * tests compare against fixed bytes, texts and default values.
 */
#include "proto/pblite/message.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/text_format.h>
#include <google/protobuf/util/message_differencer.h>
#include <gtest/gtest.h>

#include <cmath>
#include <iterator>
#include <memory>
#include <random>
#include <string>

#include "access.pb.h"
#include "api.pb.h"
#include "autocomplete.pb.h"
#include "bridge.pb.h"
#include "crypto.pb.h"
#include "elements-common.pb.h"
#include "experiment-common.pb.h"
#include "feedback.pb.h"
#include "files.pb.h"
#include "folders-common.pb.h"
#include "formula.pb.h"
#include "fragments.pb.h"
#include "handlers.pb.h"
#include "http-common.pb.h"
#include "id.pb.h"
#include "localization.pb.h"
#include "metrics.pb.h"
#include "navigation.pb.h"
#include "parts.pb.h"
#include "rollouts.pb.h"
#include "search_feedback.pb.h"
#include "section.pb.h"
#include "sidebar.pb.h"
#include "syncer.pb.h"
#include "teams-common.pb.h"
#include "threads-common.pb.h"
#include "user_requests-common.pb.h"
#include "users-common.pb.h"

namespace pblite {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;
using google::protobuf::util::MessageDifferencer;

// Sets fields to random values, so that two that were mixed up show.
class Filler {
 public:
  // Sets every field, down to the given depth of messages in messages.
  void Fill(int depth, Message* message) {
    // Goes by the descriptor, so a field added to a schema is covered without a change here.
    const google::protobuf::Descriptor& type = *message->GetDescriptor();
    for (int i = 0; i < type.field_count(); ++i) {
      const FieldDescriptor* field = type.field(i);
      const bool is_message = field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
      // Also ends the recursion for a message type that contains itself. With depth 1, messages
      // directly in the message get their plain fields but no messages of their own.
      if (is_message && depth == 0) continue;
      // One to three elements, so no list stays empty and the lengths vary.
      const int count = field->is_repeated() ? 1 + random_() % 3 : 1;
      for (int n = 0; n < count; ++n) Set(depth, field, message);
    }
  }

 private:
  void Set(int depth, const FieldDescriptor* field, Message* message) {
    const Reflection& reflection = *message->GetReflection();
    // Takes both of Reflection's functions for a type and calls the one that suits the field, as a
    // setter may not be used on a repeated field nor an adder on a single one.
    const auto set = [&](auto set_one, auto add_one, const auto& value) {
      if (field->is_repeated()) {
        (reflection.*add_one)(message, field, value);
      } else {
        (reflection.*set_one)(message, field, value);
      }
    };
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_INT32:
        // Keeps the lower 32 bits, so about half of the values are negative.
        return set(&Reflection::SetInt32, &Reflection::AddInt32, static_cast<int32_t>(random_()));
      case FieldDescriptor::CPPTYPE_INT64:
        return set(&Reflection::SetInt64, &Reflection::AddInt64, static_cast<int64_t>(random_()));
      case FieldDescriptor::CPPTYPE_UINT32:
        return set(&Reflection::SetUInt32, &Reflection::AddUInt32,
                   static_cast<uint32_t>(random_()));
      case FieldDescriptor::CPPTYPE_UINT64:
        // Uses all 64 bits, so digits would be lost if the text passed such a number through a
        // double.
        return set(&Reflection::SetUInt64, &Reflection::AddUInt64, random_());
      case FieldDescriptor::CPPTYPE_DOUBLE:
        return set(&Reflection::SetDouble, &Reflection::AddDouble, Fraction());
      case FieldDescriptor::CPPTYPE_FLOAT:
        return set(&Reflection::SetFloat, &Reflection::AddFloat, static_cast<float>(Fraction()));
      case FieldDescriptor::CPPTYPE_BOOL:
        return set(&Reflection::SetBool, &Reflection::AddBool, random_() % 2 == 0);
      case FieldDescriptor::CPPTYPE_ENUM: {
        const auto* type = field->enum_type();
        // Picks by position among the declared values, not by number, as the numbers may have gaps
        // or be negative. An undeclared one could land among the unknown fields when the binary
        // form is read.
        return set(&Reflection::SetEnum, &Reflection::AddEnum,
                   type->value(static_cast<int>(random_() % type->value_count())));
      }
      case FieldDescriptor::CPPTYPE_STRING:
        return set(&Reflection::SetString, &Reflection::AddString, Text());
      case FieldDescriptor::CPPTYPE_MESSAGE:
        // The depth can't go below 0, as Fill skips messages there.
        return Fill(depth - 1, field->is_repeated() ? reflection.AddMessage(message, field)
                                                    : reflection.MutableMessage(message, field));
    }
  }

  // In a float's range.
  double Fraction() {
    // The exponent runs from -80 to 19 and the integer reaches 2^63, so the size is at most 2^82
    // and, unless it is zero, at least 2^-80. Both ends fit a float without overflow or loss to
    // zero.
    return std::ldexp(static_cast<int64_t>(random_()), static_cast<int>(random_() % 100) - 80);
  }

  std::string Text() {
    // Some need an escape in JSON and some take more than one byte. The number in front makes two
    // texts unlikely to be equal.
    static const std::string kCharacters[] = {"a", "\"", "\\", "\n", "\xC3\xA9", "\xE2\x80\xA8"};
    std::string text = std::to_string(random_());
    for (int i = 0; i < 3; ++i) text += kCharacters[random_() % std::size(kCharacters)];
    return text;
  }

  // Has the default seed, so a failure comes back when the same program runs again.
  std::mt19937_64 random_;
};

// A class's text members, which aren't virtual.
struct MessageClass {
  // Gives the type's name, and through New an empty message of the class.
  const Message& prototype;
  // The message must be of the prototype's class: the cast behind this is static and checks
  // nothing.
  bool (*parse)(const std::string& text, Message* message);
  bool (*serialize)(const Message& message, std::string* text);
};

template <typename T>
MessageClass ClassOf() {
  // The lambdas capture nothing, so they turn into plain function pointers, one pair for each
  // class.
  return {T::default_instance(),
          [](const std::string& text, Message* message) {
            return static_cast<T*>(message)->ParsePartialFromPbLiteString(text);
          },
          [](const Message& message, std::string* text) {
            return static_cast<const T&>(message).SerializePartialToPbLiteString(text);
          }};
}

// The plugin lists one MESSAGE_CLASS(...) for each message; the macro turns each into an element
// with its comma.
const MessageClass kClasses[] = {
#define MESSAGE_CLASS(T) ClassOf<T>(),
#include "message_classes.inc"
#undef MESSAGE_CLASS
};

TEST(MessageTest, EveryClassKeepsItsFieldsInBothForms) {
  Filler filler;
  for (const MessageClass& type : kClasses) {
    const std::unique_ptr<Message> message(type.prototype.New());
    // Depth 1 is enough, as the classes of inner messages have entries of their own in the table.
    filler.Fill(1, message.get());

    const std::unique_ptr<Message> from_binary(type.prototype.New());
    EXPECT_TRUE(from_binary->ParsePartialFromString(message->SerializePartialAsString()));
    // Names the class, as one loop serves them all.
    EXPECT_TRUE(MessageDifferencer::Equals(*message, *from_binary)) << message->GetTypeName();

    std::string text;
    const std::unique_ptr<Message> from_text(type.prototype.New());
    EXPECT_TRUE(type.serialize(*message, &text)) << message->GetTypeName();
    EXPECT_TRUE(type.parse(text, from_text.get())) << message->GetTypeName() << text;
    // Numbers are compared exactly, so the text must carry enough digits to give back the same
    // float or double.
    EXPECT_TRUE(MessageDifferencer::Equals(*message, *from_text)) << message->GetTypeName() << text;
  }
}

// However a text was damaged, reading it ends, and what was accepted can be written and read again.
TEST(MessageTest, SurvivesDamagedText) {
  // Brackets, quotes, escapes and parts of numbers strike at the syntax. Bytes are picked one at a
  // time, so either of the last two is broken UTF-8.
  constexpr std::string_view kBytes = "[],\"\\019-.eInu \xC3\x80";
  std::mt19937 random;
  Filler filler;
  for (const MessageClass& type : kClasses) {
    const std::unique_ptr<Message> message(type.prototype.New());
    filler.Fill(1, message.get());
    std::string text;
    ASSERT_TRUE(type.serialize(*message, &text));
    for (int i = 0; i < 10; ++i) {
      std::string damaged = text;
      const size_t at = random() % text.size();
      // Removes up to three bytes, fewer at the end. Afterwards the place is at most the end of
      // the text, where inserting is still allowed: of 10 bytes with the place at 9, nine remain.
      damaged.erase(at, random() % 4);
      if (random() % 2 == 0) damaged.insert(at, 1, kBytes[random() % kBytes.size()]);
      // Repeats up to 99 bytes of the intact text in the middle, which can nest arrays or shift
      // values to other fields.
      if (random() % 4 == 0) damaged.insert(at, text, random() % text.size(), random() % 100);

      // Reading merges, so values from the round before would otherwise remain.
      message->Clear();
      std::string written;
      // A refusal is a good outcome. The test is about texts that pass in spite of the damage.
      if (!type.parse(damaged, message.get()) || !type.serialize(*message, &written)) continue;
      message->Clear();
      EXPECT_TRUE(type.parse(written, message.get())) << written;
      std::string again;
      EXPECT_TRUE(type.serialize(*message, &again));
      // Compares the two written texts, not the damaged one, which may spell the same values in
      // another way.
      EXPECT_EQ(again, written) << damaged;
    }
  }
}

const MessageClass& FindClass(const std::string& name) {
  for (const MessageClass& type : kClasses) {
    if (type.prototype.GetTypeName() == name) return type;
  }
  // Fails the test but still returns a valid reference, so the caller can go on to the other
  // cases.
  ADD_FAILURE() << name;
  return kClasses[0];
}

std::string ToHex(const std::string& data) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string hex;
  // The byte is unsigned, or those from 0x80 on would give negative indexes.
  for (const unsigned char byte : data) {
    hex += kDigits[byte >> 4];
    hex += kDigits[byte & 0xF];
  }
  return hex;
}

// Nulls(2) is "null,null,": each comma is there already, so a value can follow directly.
std::string Nulls(int count) {
  std::string text;
  while (count-- > 0) text += "null,";
  return text;
}

// The code knows a field by its name; disks, the service and the user interface know it by its
// number and type. One case for each way to slip.
TEST(MessageTest, FieldsStayWhereOthersLookForThem) {
  // The runs of nulls follow from the field numbers. In the first case "x" is element 7, Nulls(96)
  // fills 8 to 103, "9" is element 104, and Nulls(195) fills 105 to 299 before the 3 at element
  // 300. The binary form agrees: C106 is the tag 833, or 104 * 8 + 1, a fixed 64-bit value, and
  // such values stand in quotes in the text.
  const struct {
    std::string type;
    std::string fields;
    std::string binary;
    std::string text;
  } cases[] = {
      // What all stored records share.
      {"syncer.FolderWorkgroup",
       "id: 'f1' sequence: 5 dirty: [6, 7] folder_id: 'x' modality: 9 source: LISTEN",
       "0A026631100522020607"
       "3A0178C1060900000000000000E01203",
       R"([null,"f1",5,null,[6,7],null,null,"x",)" + Nulls(96) + R"("9",)" + Nulls(195) + "3]"},
      {"syncer.InvitedThreadMember", "id: 'x' sequence: 7 dirty: [6, 300] temp_id: 'y'",
       "0A01781007220306AC02A2060179", R"([null,"x",7,null,[6,300],)" + Nulls(95) + R"("y"])"},
      // Lists are packed only where they are declared so.
      {"proto.access.FolderPermits", "permits: [READ, CREATE_OR_MOVE_CHILD_FOLDER] source: COMPANY",
       "080108041002", "[null,[1,4],2]"},
      // Declared in another order than numbered.
      {"proto.handlers.LoadObject.Response", "object_id: 'o' request_access: true", "10011A016F",
       R"([null,null,1,"o"])"},
      {"proto.section.DocumentData", "num_purged_sections: 3 merged: true", "28013003",
       "[null,null,null,null,null,1,3]"},
      // Neighbours that look alike.
      {"proto.section.Section.ContentFeedbackSticker.Option", "deleted: true updated_usec: 7",
       "18012007", "[null,null,null,1,7]"},
      {"proto.section.Section.ContentFeedbackSticker.Vote", "deleted: true updated_usec: 7",
       "18072001", "[null,null,null,7,1]"},
      // The second list leaves a private folder private.
      {"proto.handlers.UpdateFolderMembers.Request",
       "add_user_ids: 'a' add_user_ids_without_sharing: 'b'", "1201611A0162",
       R"([null,null,["a"],["b"]])"},
      {"proto.section.Section.ContentTableColumn", "width: 120 width_double: 120",
       "0D0000F042110000000000005E40", "[null,120,120]"},
      {"proto.threads.ImportRangeMetadata", "table_id: 't' checksum_output: 18446744073709551615",
       "0A017469FFFFFFFFFFFFFFFF", R"([null,"t",)" + Nulls(11) + R"("18446744073709551615"])"},
      {"proto.api.DeviceVersion", "device_type: WINDOWS build_autoincrement: 12 utc_offset: -300",
       "0809280C50D4FDFFFFFFFFFFFFFF01", "[null,9,null,null,null,12,null,null,null,null,-300]"},
  };
  for (const auto& c : cases) {
    const MessageClass& type = FindClass(c.type);
    const std::unique_ptr<Message> message(type.prototype.New());
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(c.fields, message.get())) << c.type;
    // Partial, as the cases set only the fields that matter to them.
    EXPECT_EQ(ToHex(message->SerializePartialAsString()), c.binary) << c.type;
    std::string text;
    EXPECT_TRUE(type.serialize(*message, &text));
    EXPECT_EQ(text, c.text) << c.type;
  }
}

// An enum's first value is what an absent field reads as, and these aren't 0.
TEST(MessageTest, AbsentEnums) {
  const std::pair<const char*, int> cases[] = {
      {"syncer.Company.member_level", -10},
      {"syncer.Workgroup.member_level", -10},
      {"syncer.Thread.source", 2},
      {"syncer.Notification.type", 1},
      {"proto.section.Section.ContentFeedbackSticker.type", 1},
      {"proto.threads.Integration.type", 12},
      {"proto.fragments.Fragment.Thread.thread_class", -10},
  };
  for (const auto& [name, number] : cases) {
    // Takes the full name, with package and outer messages, as the cases have it.
    const FieldDescriptor* const field =
        google::protobuf::DescriptorPool::generated_pool()->FindFieldByName(name);
    // The next line uses the pointer, so a wrong name must end the test here.
    ASSERT_NE(field, nullptr) << name;
    // Compares the number, not the position, which would be 0 for a first value whatever its
    // number is.
    EXPECT_EQ(field->default_value_enum()->number(), number) << name;
  }
}

}  // namespace
}  // namespace pblite
