/*
 * Fills protobuf messages with random, mostly awkward values through reflection, and writes
 * messages as PbLite without checking them. Fill walks the fields of a message and hands the
 * chosen ones to SetOrAdd, which comes back to Fill for a nested message. For strings, Text goes
 * by the field's name to decide whether an id is wanted and of which kind. Ids are drawn from a
 * pool that the constructor starts and Learn extends. UncheckedPbLite does not use the pool, but
 * it counts on unknown enum numbers lying among the unknown fields, where SetOrAdd leaves them.
 */
#include "testing/nasty_values.h"

#include <google/protobuf/text_format.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <limits>

#include "syncer/core/base/id.h"
#include "syncer/core/types/type.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using google::protobuf::FieldDescriptor;
using namespace std::string_literals;

constexpr size_t kIdsOfAKind = 6;
constexpr int kMaxDepth = 5;

// The literals with a NUL inside need the s suffix: as plain C strings they would end at it, and
// "\0" would be just another empty text.
const std::string kOddTexts[] = {"",
                                 "a",
                                 "aaa",
                                 "zzz",
                                 "Travel plans",
                                 "/",
                                 ";",
                                 "#",
                                 ",",
                                 "..",
                                 "\0"s,
                                 "\xff",
                                 "\xe2\"",
                                 "\xe2\x80\xa8",
                                 "'\\\"",
                                 "-1",
                                 "AAAA",
                                 "AAAAA",
                                 "AAAAA/00000",
                                 "AAAAA#00000",
                                 "AAAAO;0\0000"s,
                                 "AAAAz000000",
                                 "AAAA-000000",
                                 "temp:",
                                 "temp:A",
                                 "temp:A/x",
                                 "temp:C",
                                 "temp:C:",
                                 "temp:s:",
                                 "temp:s:;",
                                 "s:",
                                 "s:;",
                                 "s:a;b;c",
                                 "navigation:",
                                 std::string(3000, 'x')};

// An entry that ends in "/" is a prefix, to which Text adds an id; the others are whole names.
const char* const kLists[] = {"Section/",
                              "Section/child/",
                              "Message/",
                              "Message/annotation/",
                              "ThreadMember/",
                              "FolderObject/folder/",
                              "FolderObject/object/",
                              "Thread/workgroup/",
                              "CompanyMember/",
                              "Thread/all",
                              "Signal/all",
                              "Signal/unread",
                              "Workgroup/all",
                              "UserRequest/all",
                              "Contact/affinity",
                              "Folder/standard/shared",
                              "AddressBookContact/affinity"};

// "FolderObject" and "folder_object" give "_FOLDER_OBJECT".
std::string Words(const std::string& name) {
  std::string words = "_";
  for (const char c : name) {
    // An underscore goes in just before a capital that does not already follow one, so the first
    // letter does not get a second.
    if (std::isupper(c) && words.back() != '_') words += '_';
    words += static_cast<char>(std::toupper(c));
  }
  return words;
}

// "_ARG" counts too, so that fields such as "arg0" get ids although their names do not say so.
bool NamesIds(const FieldDescriptor& field) {
  const std::string words = Words(field.name());
  return words.ends_with("_ID") || words.ends_with("_IDS") || words.starts_with("_ARG");
}

// What the field's name asks for: the longest of the kinds that it ends in.
proto::id::Type KindOf(const FieldDescriptor& field, const std::vector<proto::id::Type>& types) {
  std::string words = Words(field.name());
  // "thread_id" gives "_THREAD", while a bare "id" takes the name of its message, so "id" in
  // FolderObject gives "_FOLDER_OBJECT". A name without "_ID", such as "_ARG0", stays whole, since
  // substr then gets npos.
  words =
      words == "_ID" ? Words(field.containing_type()->name()) : words.substr(0, words.rfind("_ID"));
  for (const char* section : {"_ROW", "_COL", "_CONTAINER", "_SPREADSHEET", "_ANNOTATION"}) {
    if (words == section) return proto::id::SECTION;
  }
  // This is a field called just "ids": its "_IDS" is cut at position 0.
  if (words.empty()) return proto::id::SECTION;
  if (words == "_PARENT") return proto::id::FOLDER;
  if (words == "_ROOT" || words == "_ARG0") return proto::id::THREAD;
  proto::id::Type kind = ID::kNoType;
  size_t longest = 0;
  for (const proto::id::Type type : types) {
    const std::string name = "_" + proto::id::Type_Name(type);
    // The leading underscore makes whole words match. The longest name wins, so the order of types
    // does not matter.
    if (name.size() <= longest || !words.ends_with(name)) continue;
    kind = type;
    longest = name.size();
  }
  return kind;
}

// Escapes just the quote, the backslash and NUL. Other bytes go out as they are, so "\xff" stays
// broken UTF-8 in the result.
std::string Quote(const std::string& text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c == '\0' ? "\\u0000" : std::string(1, c);
  }
  return quoted + "\"";
}

// The index is -1 for a field that is no list.
std::string ValueText(const google::protobuf::Message& message, const FieldDescriptor* field,
                      int index) {
  const google::protobuf::Reflection& read = *message.GetReflection();
  const bool single = index < 0;
  switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_MESSAGE:
      return UncheckedPbLite(single ? read.GetMessage(message, field)
                                    : read.GetRepeatedMessage(message, field, index));
    case FieldDescriptor::CPPTYPE_STRING:
      return Quote(single ? read.GetString(message, field)
                          : read.GetRepeatedString(message, field, index));
    case FieldDescriptor::CPPTYPE_ENUM:
      return std::to_string(single ? read.GetEnumValue(message, field)
                                   : read.GetRepeatedEnumValue(message, field, index));
    default:
      std::string text;
      google::protobuf::TextFormat::PrintFieldValueToString(message, field, index, &text);
      // Booleans are written as 1 and 0.
      if (text == "true" || text == "false") return text == "true" ? "1" : "0";
      // JSON has no word for either, so the result is deliberately not valid JSON here.
      if (text == "inf" || text == "nan") return "Infinity";
      return field->type() == FieldDescriptor::TYPE_FIXED64 ? Quote(text) : text;
  }
}

}  // namespace

// The generator is seeded once, so the same seed followed by the same calls repeats the same
// values. Kinds without a payload list are left out of types_, and so Pick(types_) cannot yield
// them.
NastyValues::NastyValues(unsigned seed) : random_(seed) {
  Type::ForEach([&](const Type& type) {
    if (type.type() >= 62 || PayloadList(type.type()) == nullptr) return;
    types_.push_back(type.type());
    Learn(TestId(type.type(), 1));
    Learn(TestId(type.type(), 2));
    Learn("temp:"s + ID::CharFromType(type.type()) + "00000000");
  });
  // This form has a colon after the letter, as the ids have that RandomUser::NewId makes with a
  // root.
  Learn("temp:C:00000000");
}

void NastyValues::Learn(const std::string& id) {
  std::vector<std::string>& ids = ids_[ID::Type(id)];
  // Without this check, an id learnt again and again would crowd the others of its kind out of the
  // pool.
  if (std::find(ids.begin(), ids.end(), id) != ids.end()) return;
  if (ids.size() < kIdsOfAKind) {
    ids.push_back(id);
  } else {
    // Any of the older ids may go, not necessarily the oldest, so some early ones can last long.
    ids[Draw(ids.size())] = id;
  }
}

// An id field is set 7 times in 8. Another field has a chance of 4 in count + 1 + depth: with 20
// fields that is 4 in 21 at the top and 4 in 26 at depth 5. With three fields or fewer, the top
// message gets all its other fields.
void NastyValues::Fill(google::protobuf::Message* message, int depth) {
  const google::protobuf::Descriptor& descriptor = *message->GetDescriptor();
  const size_t count = descriptor.field_count();
  for (size_t i = 0; i < count; ++i) {
    const FieldDescriptor* const field = descriptor.field(static_cast<int>(i));
    // The ids and about four of the others, fewer further down.
    const bool wanted =
        NamesIds(*field) || field->name() == "sequence" || field->name() == "payloads"
            ? Draw(8) > 0
            : Draw(count + 1 + depth) < 4;
    // Ends the recursion for messages that can contain themselves: at depth 5 plain fields are
    // still filled, but nested messages are not.
    if (!wanted || (depth == kMaxDepth && field->message_type() != nullptr)) continue;
    for (size_t left = field->is_repeated() ? 1 + Draw(3) : 1; left > 0; --left)
      SetOrAdd(message, field, depth);
  }
}

void NastyValues::SetOrAdd(google::protobuf::Message* message, const FieldDescriptor* field,
                           int depth) {
  using google::protobuf::Reflection;
  const Reflection* const write = message->GetReflection();
  // Takes the setter and the adder as pointers to members and calls the one that suits the field.
  // The value must already have the field's C++ type, hence the casts below.
  const auto put = [&](auto set, auto add, auto value) {
    (write->*(field->is_repeated() ? add : set))(message, field, value);
  };
  constexpr double kReals[] = {
      0, 1, -0.5, 1e38, 5e-324, HUGE_VAL, std::numeric_limits<double>::quiet_NaN()};
  switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_INT32:
      // The cast keeps the low 32 bits, so INT64_MAX becomes -1 and INT64_MIN becomes 0.
      return put(&Reflection::SetInt32, &Reflection::AddInt32, static_cast<int32_t>(Number()));
    case FieldDescriptor::CPPTYPE_UINT32:
      return put(&Reflection::SetUInt32, &Reflection::AddUInt32, static_cast<uint32_t>(Number()));
    case FieldDescriptor::CPPTYPE_INT64:
      return put(&Reflection::SetInt64, &Reflection::AddInt64, Number());
    case FieldDescriptor::CPPTYPE_UINT64:
      return put(&Reflection::SetUInt64, &Reflection::AddUInt64, static_cast<uint64_t>(Number()));
    case FieldDescriptor::CPPTYPE_DOUBLE:
      return put(&Reflection::SetDouble, &Reflection::AddDouble, Pick(kReals));
    case FieldDescriptor::CPPTYPE_FLOAT:
      // As a float, 5e-324 is too small and becomes 0, while 1e38 still fits.
      return put(&Reflection::SetFloat, &Reflection::AddFloat, static_cast<float>(Pick(kReals)));
    case FieldDescriptor::CPPTYPE_BOOL:
      return put(&Reflection::SetBool, &Reflection::AddBool, Draw(2) == 0);
    case FieldDescriptor::CPPTYPE_ENUM: {
      // Reflection keeps an unknown number among the unknown fields.
      const auto* const known =
          field->enum_type()->value(static_cast<int>(Draw(field->enum_type()->value_count())));
      return put(&Reflection::SetEnumValue, &Reflection::AddEnumValue,
                 Draw(6) > 0 ? known->number() : static_cast<int>(Number()));
    }
    case FieldDescriptor::CPPTYPE_STRING:
      return put(&Reflection::SetString, &Reflection::AddString, Text(*field));
    case FieldDescriptor::CPPTYPE_MESSAGE:
      return Fill(field->is_repeated() ? write->AddMessage(message, field)
                                       : write->MutableMessage(message, field),
                  depth + 1);
  }
}

// The special names come first, since "index_ids" would otherwise count as an ordinary id field. A
// field that names no id still gets one time in 8 an id, to put ids where none is expected.
std::string NastyValues::Text(const FieldDescriptor& field) {
  // The engine may fetch it, and no request must leave this machine.
  if (field.name().ends_with("url")) return "http://127.0.0.1:1/" + Pick(kOddTexts);
  if (field.name() == "full_path") return Id(proto::id::FOLDER) + "," + Id(proto::id::FOLDER);
  if (field.name() == "index_ids") {
    const std::string list = Pick(kLists);
    return list.ends_with('/') ? list + AnyId() : list;
  }
  if (!NamesIds(field)) return Draw(8) > 0 ? Pick(kOddTexts) : AnyId();
  const proto::id::Type kind = KindOf(field, types_);
  // One section id in three is that of a table cell, made of a row's and a column's id. Either
  // part may itself be an odd text.
  if (kind == proto::id::SECTION && Draw(3) == 0) {
    const std::string row = Id(kind);
    return (Draw(2) == 0 ? "s:" : "temp:s:") + row + ";" + Id(kind);
  }
  return kind != ID::kNoType ? Id(kind) : AnyId();
}

// Of twelve draws, one gives an odd text, one an id of a random kind and ten an id of the kind
// asked for. That kind must have ids in the pool, because Pick cannot draw from an empty list.
std::string NastyValues::Id(proto::id::Type type) {
  switch (Draw(12)) {
    case 0:
      return Pick(kOddTexts);
    case 1:
      return Pick(ids_[Pick(types_)]);
    default:
      return Pick(ids_[type]);
  }
}

std::string NastyValues::AnyId() {
  // Half are of a random kind, and a quarter each are drawn as threads and as folders.
  return Id(Draw(2) == 0 ? Pick(types_) : Draw(2) == 0 ? proto::id::THREAD : proto::id::FOLDER);
}

int64_t NastyValues::Number() {
  constexpr int64_t kExtremes[] = {-1,        62,        82,        200,      666,
                                   INT32_MAX, INT32_MIN, INT64_MAX, INT64_MIN};
  // Numbers from 0 to 19 make up half, so that different fields often hold the same one.
  return Draw(2) == 0 ? Pick(kExtremes) : static_cast<int64_t>(Draw(20));
}

std::string UncheckedPbLite(const google::protobuf::Message& message) {
  const google::protobuf::Reflection& read = *message.GetReflection();
  // Keyed by field number and therefore sorted, which the positions below depend on; the unknown
  // fields are added after the known ones.
  std::map<int, std::string> values;
  std::vector<const FieldDescriptor*> fields;
  read.ListFields(message, &fields);
  for (const FieldDescriptor* field : fields) {
    std::string& value = values[field->number()];
    if (!field->is_repeated()) {
      value = ValueText(message, field, -1);
      continue;
    }
    // ListFields leaves out empty lists, so there is a first element to write the opening bracket.
    for (int i = 0; i < read.FieldSize(message, field); ++i)
      value += (i == 0 ? "[" : ",") + ValueText(message, field, i);
    value += "]";
  }
  const google::protobuf::UnknownFieldSet& unknown = read.GetUnknownFields(message);
  for (int i = 0; i < unknown.field_count(); ++i) {
    const int number = unknown.field(i).number();
    // A negative enum number is kept as a 64-bit varint with its sign extended; the cast turns it
    // back into, say, -1.
    const std::string value = std::to_string(static_cast<int32_t>(unknown.field(i).varint()));
    // The field must be known by its number, as it is when only its enum value was unknown. In a
    // list, the last unknown number replaces the whole list written so far.
    values[number] = message.GetDescriptor()->FindFieldByNumber(number)->is_repeated()
                         ? "[" + value + "]"
                         : value;
  }

  // A field's number is its index in the array, so index 0 is null. Fields 1 and 3 with the values
  // 5 and 7 give "[null,5,null,7]".
  std::string text = "[null";
  int position = 0;
  for (const auto& [number, value] : values) {
    while (++position < number) text += ",null";
    text += "," + value;
  }
  return text + "]";
}

}  // namespace syncer::testing
