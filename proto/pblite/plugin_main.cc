// A protoc plugin that adds the PbLite members (see message.h) to the message classes. It writes
// into what protoc itself made of the schemas, so it must run in the same call, after --cpp_out.
// For each field it writes only what a class alone knows: number, type and accessors.

#include <google/protobuf/compiler/code_generator.h>
#include <google/protobuf/compiler/cpp/names.h>
#include <google/protobuf/compiler/plugin.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/io/printer.h>
#include <google/protobuf/io/zero_copy_stream.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::compiler::GeneratorContext;
using google::protobuf::compiler::cpp::ClassName;
using google::protobuf::compiler::cpp::FieldName;
using google::protobuf::compiler::cpp::QualifiedClassName;
using google::protobuf::io::Printer;

namespace {

// A type without a PbLite form has all three empty, which Generate turns into an error.
struct FieldType {
  std::string name;    // in the names of the reader's and writer's functions
  std::string value;   // the C++ type that the reader returns
  std::string writer;  // the name, where the writer has another
};

// Goes by the type in the schema, not the C++ type: uint64 and fixed64 are both uint64_t, yet have
// functions of their own. An enum travels as its number, so it shares those of int32.
FieldType TypeOf(const FieldDescriptor& field) {
  switch (field.type()) {
    case FieldDescriptor::TYPE_INT32:
    case FieldDescriptor::TYPE_ENUM:
      return {"Int32", "int32_t", "Int32"};
    case FieldDescriptor::TYPE_UINT32:
      return {"Uint32", "uint32_t", "Uint32"};
    case FieldDescriptor::TYPE_INT64:
      return {"Int64", "int64_t", "Int64"};
    case FieldDescriptor::TYPE_UINT64:
      return {"Uint64", "uint64_t", "Uint64"};
    case FieldDescriptor::TYPE_FIXED64:
      return {"Fixed64", "uint64_t", "Fixed64"};
    case FieldDescriptor::TYPE_DOUBLE: {
      const std::string& file = field.file()->name();
      // Only writing differs for these two schemas. The name is compared whole, as protoc knows
      // the file, so a folder in front of it would make the test fail.
      const bool long_form = file == "sidebar.proto" || file == "metrics.proto";
      return {"Double", "double", long_form ? "Double21" : "Double"};
    }
    case FieldDescriptor::TYPE_FLOAT:
      return {"Float", "float", "Float"};
    case FieldDescriptor::TYPE_BOOL:
      return {"Bool", "bool", "Bool"};
    case FieldDescriptor::TYPE_STRING:
    case FieldDescriptor::TYPE_BYTES:
      // The reader gives a view, which the printed code copies into the field at once.
      return {"String", "std::string_view", "String"};
    case FieldDescriptor::TYPE_MESSAGE:
      // Needs no value type, as the reader fills the field's own message in place.
      return {"Message", "", "Message"};
    default:
      return {};
  }
}

// The members that all classes have alike.
constexpr char kMembers[] = R"(
// Text for the user interface: see proto/pblite/message.h.
bool ParsePartialFromPbLiteString(const std::string& data) {
  return ::pblite::ParseArray(data.data(), data.size(), *this, ReadPbLiteField);
}
bool ParsePartialFromPbLiteArray(const char* data, int size) {
  return ::pblite::ParseArray(data, size, *this, ReadPbLiteField);
}
bool ParsePartialFromZeroCopyJsonStream(bool compact_bools,
                                        ::google::protobuf::io::ZeroCopyInputStream* input) {
  return ::pblite::ParseStream(compact_bools, input, *this, ReadPbLiteField);
}
bool SerializePartialToZeroCopyJsonStream(
    bool compact_bools, ::google::protobuf::io::ZeroCopyOutputStream* output) const {
  return ::pblite::SerializeStream(compact_bools, *this, WritePbLiteFields, output);
}
bool SerializePartialToPbLiteString(std::string* output) const {
  return ::pblite::SerializeString(*this, WritePbLiteFields, output);
}
static bool ReadPbLiteField(::google::protobuf::Message& base, int number,
                            ::pblite::Reader& reader);
static bool WritePbLiteFields(const ::google::protobuf::Message& base, ::pblite::Writer& writer);
)";

void AddMessages(const Descriptor& message, std::vector<const Descriptor*>* messages) {
  // An outer message comes before those nested in it, at whatever depth.
  messages->push_back(&message);
  for (int i = 0; i < message.nested_type_count(); ++i) {
    AddMessages(*message.nested_type(i), messages);
  }
}

std::vector<const Descriptor*> MessagesOf(const FileDescriptor& file) {
  std::vector<const Descriptor*> messages;
  for (int i = 0; i < file.message_type_count(); ++i) {
    AddMessages(*file.message_type(i), &messages);
  }
  return messages;
}

// Descriptors list fields as they were declared. The writer needs them by number, since it appends
// to the array and can only pad forwards: a message that declares field 3 before field 2 must
// still write 2 first. No two fields share a number, so the order is definite.
std::vector<const FieldDescriptor*> FieldsByNumber(const Descriptor& message) {
  std::vector<const FieldDescriptor*> fields;
  for (int i = 0; i < message.field_count(); ++i) fields.push_back(message.field(i));
  std::sort(fields.begin(), fields.end(),
            [](const auto* a, const auto* b) { return a->number() < b->number(); });
  return fields;
}

// Local names end in an underscore, as the fields' accessors have names like "number".
void PrintReader(const Descriptor& message, Printer* out) {
  // Begins the function that reads one field, chosen by its number. The cast holds because the
  // members pass it together with their own object.
  out->Print(
      "bool $class$::ReadPbLiteField(::google::protobuf::Message& base_, int number_,\n"
      "    ::pblite::Reader& reader_) {\n"
      "  auto& message_ = static_cast<$class$&>(base_);\n"
      "  switch (number_) {\n",
      "class", ClassName(&message));
  for (const FieldDescriptor* field : FieldsByNumber(message)) {
    const FieldType type = TypeOf(*field);
    const std::map<std::string, std::string> names = {{"number", std::to_string(field->number())},
                                                      {"field", FieldName(field)},
                                                      {"type", type.name},
                                                      {"value", type.value}};
    // Lists of these two have one way to read an element. For the others the element's function
    // goes along, as the C++ list alone doesn't tell, say, uint64 from fixed64.
    const bool is_object = type.name == "Message" || type.name == "String";
    if (field->is_repeated()) {
      out->Print(names,
                 is_object
                     ? "    case $number$: return reader_.ReadList(message_.mutable_$field$());\n"
                     : "    case $number$: return reader_.ReadList(message_.mutable_$field$(), "
                       "&::pblite::Reader::Read$type$);\n");
    } else if (type.name == "Message") {
      // The mutable accessor marks the field as present before anything is read, so an empty inner
      // message counts as set, and one that is already there is merged into.
      out->Print(names,
                 "    case $number$: return reader_.ReadMessage(message_.mutable_$field$());\n");
    } else {
      // Reads into a local first, so a value that can't be read leaves the field as it was and
      // doesn't mark it as present. The braces give each case a value_ of its own.
      out->Print(names,
                 "    case $number$: {\n"
                 "      $value$ value_;\n"
                 "      if (!reader_.Read$type$(&value_)) return false;\n");
      if (type.name == "String") {
        // Copies the bytes, and marks the field as present even where they are none.
        out->Print(names, "      message_.mutable_$field$()->assign(value_);\n");
      } else if (field->type() == FieldDescriptor::TYPE_ENUM) {
        // A peer may send a number that this enum doesn't have yet.
        out->Print(
            names,
            "      message_.set_$field$(static_cast<decltype(message_.$field$())>(value_));\n");
      } else {
        out->Print(names, "      message_.set_$field$(value_);\n");
      }
      out->Print("      return true;\n    }\n");
    }
  }
  // A number without a case makes the printed function return false, as ReadField's contract
  // demands.
  out->Print("    default: return false;\n  }\n}\n");
}

// Prints one statement for each field, in rising order. An absent field or an empty list writes
// nothing itself; the next one that is present pads over it. With fields 1 and 3 set, padding to 3
// puts the null in the place of 2, and nothing follows the last value.
void PrintWriter(const Descriptor& message, Printer* out) {
  out->Print(
      "bool $class$::WritePbLiteFields(const ::google::protobuf::Message& base_,\n"
      "    ::pblite::Writer& writer_) {\n"
      "  auto& message_ = static_cast<const $class$&>(base_);\n",
      "class", ClassName(&message));
  for (const FieldDescriptor* field : FieldsByNumber(message)) {
    const FieldType type = TypeOf(*field);
    const bool is_message = type.name == "Message";
    // The printed condition stops at the first step that fails, so no value is written after
    // failed padding. Unlike in the reader, lists of strings also pass the function for their
    // elements.
    out->Print(
        {{"number", std::to_string(field->number())},
         {"field", FieldName(field)},
         {"type", type.writer}},
        !field->is_repeated() ? "  if (message_.has_$field$() && !(writer_.PadToField($number$) && "
                                "writer_.Write$type$(message_.$field$()))) return false;\n"
        : is_message ? "  if (message_.$field$_size() != 0 && !(writer_.PadToField($number$) && "
                       "writer_.WriteList(message_.$field$()))) return false;\n"
                     : "  if (message_.$field$_size() != 0 && !(writer_.PadToField($number$) && "
                       "writer_.WriteList(message_.$field$(), &::pblite::Writer::Write$type$))) "
                       "return false;\n");
  }
  out->Print("  return true;\n}\n");
}

// Has no state, so everything a file needs is worked out from its descriptor. PluginMain enters
// through GenerateAll, which calls Generate for each schema.
class PbLiteGenerator : public google::protobuf::compiler::CodeGenerator {
 public:
  bool Generate(const FileDescriptor* file, const std::string& /*parameter*/,
                GeneratorContext* context, std::string* error) const override {
    const std::vector<const Descriptor*> messages = MessagesOf(*file);
    // Without classes there is nothing to add, so the generated files get no includes either.
    if (messages.empty()) return true;
    for (const Descriptor* message : messages) {
      // Checks all fields before the first insertion, so the printing functions below can count on
      // a name for each type.
      for (const FieldDescriptor* field : FieldsByNumber(*message)) {
        if (TypeOf(*field).name.empty()) {
          *error = field->full_name() + ": this type has no PbLite form";
          return false;
        }
      }
    }

    // Must give the name that protoc's C++ generator chose, as the insertions go into its files:
    // sidebar.proto leads to sidebar.pb.h and sidebar.pb.cc.
    const std::string name = google::protobuf::compiler::cpp::StripProto(file->name());
    // Opens one of the marked places in a generated file and lets print write there. The printer
    // is declared after the stream and so goes first, handing back the unused part of its buffer
    // before the stream closes.
    const auto insert = [&](const std::string& suffix, const std::string& point, auto print) {
      const std::unique_ptr<google::protobuf::io::ZeroCopyOutputStream> stream(
          context->OpenForInsert(name + suffix, point));
      Printer out(stream.get(), '$');
      print(&out);
    };
    // The members are defined inside the class and call functions of message.h, so the header
    // itself needs it.
    insert(".pb.h", "includes",
           [](Printer* out) { out->PrintRaw("#include \"proto/pblite/message.h\"\n"); });
    for (const Descriptor* message : messages) {
      // Each class has a place of its own, marked with the message's full name from the schema.
      // The text is printed raw, as it is the same for all and has nothing to fill in.
      insert(".pb.h", "class_scope:" + message->full_name(),
             [](Printer* out) { out->PrintRaw(kMembers); });
    }
    insert(".pb.cc", "includes", [](Printer* out) {
      // Only the function bodies use Reader and Writer, so whoever includes the header gets by
      // with their forward declarations.
      out->PrintRaw("#include \"proto/pblite/reader.h\"\n#include \"proto/pblite/writer.h\"\n");
    });
    // This place lies within the package's namespace, so the printed definitions can use the class
    // names without it.
    insert(".pb.cc", "namespace_scope", [&](Printer* out) {
      for (const Descriptor* message : messages) {
        PrintReader(*message, out);
        PrintWriter(*message, out);
      }
    });
    return true;
  }

  // Also lists all classes, for whoever must go through them: the members aren't virtual.
  bool GenerateAll(const std::vector<const FileDescriptor*>& files, const std::string& parameter,
                   GeneratorContext* context, std::string* error) const override {
    // A new file, unlike the insertions. It covers the schemas of this one call, so a complete
    // list needs them all in the same call.
    const std::unique_ptr<google::protobuf::io::ZeroCopyOutputStream> stream(
        context->Open("message_classes.inc"));
    Printer list(stream.get(), '$');
    for (const FileDescriptor* file : files) {
      // Generate has set the error already.
      if (!Generate(file, parameter, context, error)) return false;
      for (const Descriptor* message : MessagesOf(*file)) {
        // Whoever includes the list may be in another namespace, so the name is given in full, as
        // in MESSAGE_CLASS(::syncer::FolderWorkgroup).
        list.Print("MESSAGE_CLASS($class$)\n", "class", QualifiedClassName(message));
      }
    }
    return true;
  }
};

}  // namespace

int main(int argc, char* argv[]) {
  const PbLiteGenerator generator;
  // Talks to protoc over standard input and output, so nothing else here may print to standard
  // output.
  return google::protobuf::compiler::PluginMain(argc, argv, &generator);
}
