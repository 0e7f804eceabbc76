#ifndef PROTO_PBLITE_WRITER_H_
#define PROTO_PBLITE_WRITER_H_

#include <google/protobuf/io/zero_copy_stream.h>
#include <google/protobuf/repeated_field.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "proto/pblite/message.h"

namespace pblite {

// Writes one message's text to a stream. A function returns false where the stream takes no more or
// the value has no text; after that the writer is of no more use. Unused room goes back to the
// stream when the writer is destroyed.
class Writer {
 public:
  Writer(bool compact_bools, google::protobuf::io::ZeroCopyOutputStream* output);
  ~Writer();
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;

  // Opens the field's position in the current array. Numbers must ascend.
  bool PadToField(int field_number);

  // The value for the open position, in the form that its field's type has.
  bool WriteInt32(int32_t value);
  bool WriteUint32(uint32_t value);
  bool WriteInt64(int64_t value);
  bool WriteUint64(uint64_t value);
  bool WriteFixed64(uint64_t value);
  bool WriteDouble(double value);    // with 18 digits
  bool WriteDouble21(double value);  // with 21
  bool WriteFloat(float value);
  bool WriteBool(bool value);
  bool WriteString(const std::string& value);
  bool WriteMessage(const google::protobuf::Message& message, WriteFields* write_fields);

  template <typename Message>
  bool WriteMessage(const Message& message) {
    return WriteMessage(message, Message::WritePbLiteFields);
  }

  // The same for a repeated field: write is the function for one of its values.
  template <typename Values, typename Value>
  bool WriteList(const Values& values, bool (Writer::*write)(Value)) {
    char separator = '[';
    for (const auto& value : values) {
      if (!WriteRaw({&separator, 1}) || !(this->*write)(value)) return false;
      separator = ',';
    }
    return WriteRaw("]");
  }
  template <typename Message>
  bool WriteList(const google::protobuf::RepeatedPtrField<Message>& messages) {
    return WriteList<decltype(messages), const Message&>(messages, &Writer::WriteMessage);
  }

 private:
  bool WriteRaw(std::string_view bytes) {
    if (std::ssize(bytes) > end_ - next_) return WriteAcrossBlocks(bytes);
    next_ = std::copy(bytes.begin(), bytes.end(), next_);
    return true;
  }
  bool WriteAcrossBlocks(std::string_view bytes);

  // Writes what format(char*) puts at the place it is given, of which it returns the end. It may
  // use kRoom bytes.
  static constexpr ptrdiff_t kRoom = 32;
  template <typename Format>
  bool WriteFormatted(Format format);
  template <typename Integer>
  bool WriteInteger(Integer value);
  bool WriteFloatingPoint(double value, int digits);

  google::protobuf::io::ZeroCopyOutputStream* const output_;
  const bool compact_bools_;
  char* next_ = nullptr;  // the free room of the current block
  char* end_ = nullptr;
  int next_position_ = 0;  // in the array of the message that is being written
};

}  // namespace pblite

#endif  // PROTO_PBLITE_WRITER_H_
