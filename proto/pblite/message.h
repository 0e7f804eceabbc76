#ifndef PROTO_PBLITE_MESSAGE_H_
#define PROTO_PBLITE_MESSAGE_H_

#include <google/protobuf/message.h>

#include <cstddef>
#include <string>

// PbLite is the text in which messages travel to and from the user interface: a JSON array whose
// element N is the value of field number N, as in [null,"a",null,1]. Every generated message class
// has these members for it; true means success:
//
//   bool ParsePartialFromPbLiteString(const std::string& data);
//   bool ParsePartialFromPbLiteArray(const char* data, int size);
//   bool ParsePartialFromZeroCopyJsonStream(bool compact_bools, ZeroCopyInputStream* input);
//   bool SerializePartialToPbLiteString(std::string* output) const;
//   bool SerializePartialToZeroCopyJsonStream(bool compact_bools,
//                                             ZeroCopyOutputStream* output) const;
//
// Reading merges into the message: a value replaces the old one, repeated fields grow, and what was
// read before a fault stays. Writing replaces the output, also where it fails. A stream is left
// right behind the array. Neither checks required fields. With compact_bools, as everywhere,
// booleans are 1 and 0.
//
// plugin_main.cc writes the members into the classes. They call the functions below and pass them
// what only the class knows: how to read one field, and how to write all.

namespace pblite {

class Reader;
class Writer;

// False also where the message has no field of that number.
using ReadField = bool(google::protobuf::Message& message, int number, Reader& reader);
using WriteFields = bool(const google::protobuf::Message& message, Writer& writer);

bool ParseArray(const char* data, size_t size, google::protobuf::Message& message,
                ReadField* read_field);
bool ParseStream(bool compact_bools, google::protobuf::io::ZeroCopyInputStream* input,
                 google::protobuf::Message& message, ReadField* read_field);

bool SerializeString(const google::protobuf::Message& message, WriteFields* write_fields,
                     std::string* output);
bool SerializeStream(bool compact_bools, const google::protobuf::Message& message,
                     WriteFields* write_fields, google::protobuf::io::ZeroCopyOutputStream* output);

}  // namespace pblite

#endif  // PROTO_PBLITE_MESSAGE_H_
