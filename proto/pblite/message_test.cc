#include "proto/pblite/message.h"

#include <google/protobuf/descriptor.h>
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
    const google::protobuf::Descriptor& type = *message->GetDescriptor();
    for (int i = 0; i < type.field_count(); ++i) {
      const FieldDescriptor* field = type.field(i);
      const bool is_message = field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
      if (is_message && depth == 0) continue;
      const int count = field->is_repeated() ? 1 + random_() % 3 : 1;
      for (int n = 0; n < count; ++n) Set(depth, field, message);
    }
  }

 private:
  void Set(int depth, const FieldDescriptor* field, Message* message) {
    const Reflection& reflection = *message->GetReflection();
    const auto set = [&](auto set_one, auto add_one, const auto& value) {
      if (field->is_repeated()) {
        (reflection.*add_one)(message, field, value);
      } else {
        (reflection.*set_one)(message, field, value);
      }
    };
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_INT32:
        return set(&Reflection::SetInt32, &Reflection::AddInt32, static_cast<int32_t>(random_()));
      case FieldDescriptor::CPPTYPE_INT64:
        return set(&Reflection::SetInt64, &Reflection::AddInt64, static_cast<int64_t>(random_()));
      case FieldDescriptor::CPPTYPE_UINT32:
        return set(&Reflection::SetUInt32, &Reflection::AddUInt32,
                   static_cast<uint32_t>(random_()));
      case FieldDescriptor::CPPTYPE_UINT64:
        return set(&Reflection::SetUInt64, &Reflection::AddUInt64, random_());
      case FieldDescriptor::CPPTYPE_DOUBLE:
        return set(&Reflection::SetDouble, &Reflection::AddDouble, Fraction());
      case FieldDescriptor::CPPTYPE_FLOAT:
        return set(&Reflection::SetFloat, &Reflection::AddFloat, static_cast<float>(Fraction()));
      case FieldDescriptor::CPPTYPE_BOOL:
        return set(&Reflection::SetBool, &Reflection::AddBool, random_() % 2 == 0);
      case FieldDescriptor::CPPTYPE_ENUM: {
        const auto* type = field->enum_type();
        return set(&Reflection::SetEnum, &Reflection::AddEnum,
                   type->value(static_cast<int>(random_() % type->value_count())));
      }
      case FieldDescriptor::CPPTYPE_STRING:
        return set(&Reflection::SetString, &Reflection::AddString, Text());
      case FieldDescriptor::CPPTYPE_MESSAGE:
        return Fill(depth - 1, field->is_repeated() ? reflection.AddMessage(message, field)
                                                    : reflection.MutableMessage(message, field));
    }
  }

  // In a float's range.
  double Fraction() {
    return std::ldexp(static_cast<int64_t>(random_()), static_cast<int>(random_() % 100) - 80);
  }

  std::string Text() {
    static const std::string kCharacters[] = {"a", "\"", "\\", "\n", "\xC3\xA9", "\xE2\x80\xA8"};
    std::string text = std::to_string(random_());
    for (int i = 0; i < 3; ++i) text += kCharacters[random_() % std::size(kCharacters)];
    return text;
  }

  std::mt19937_64 random_;
};

// A class's text members, which aren't virtual.
struct MessageClass {
  const Message& prototype;
  bool (*parse)(const std::string& text, Message* message);
  bool (*serialize)(const Message& message, std::string* text);
};

template <typename T>
MessageClass ClassOf() {
  return {T::default_instance(),
          [](const std::string& text, Message* message) {
            return static_cast<T*>(message)->ParsePartialFromPbLiteString(text);
          },
          [](const Message& message, std::string* text) {
            return static_cast<const T&>(message).SerializePartialToPbLiteString(text);
          }};
}

const MessageClass kClasses[] = {
#define MESSAGE_CLASS(T) ClassOf<T>(),
#include "message_classes.inc"
#undef MESSAGE_CLASS
};

TEST(MessageTest, EveryClassKeepsItsFieldsInBothForms) {
  Filler filler;
  for (const MessageClass& type : kClasses) {
    const std::unique_ptr<Message> message(type.prototype.New());
    filler.Fill(1, message.get());

    const std::unique_ptr<Message> from_binary(type.prototype.New());
    EXPECT_TRUE(from_binary->ParsePartialFromString(message->SerializePartialAsString()));
    EXPECT_TRUE(MessageDifferencer::Equals(*message, *from_binary)) << message->GetTypeName();

    std::string text;
    const std::unique_ptr<Message> from_text(type.prototype.New());
    EXPECT_TRUE(type.serialize(*message, &text)) << message->GetTypeName();
    EXPECT_TRUE(type.parse(text, from_text.get())) << message->GetTypeName() << text;
    EXPECT_TRUE(MessageDifferencer::Equals(*message, *from_text)) << message->GetTypeName() << text;
  }
}

}  // namespace
}  // namespace pblite
