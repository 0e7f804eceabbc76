#ifndef PROTO_PBLITE_READER_H_
#define PROTO_PBLITE_READER_H_

#include <google/protobuf/io/zero_copy_stream.h>
#include <google/protobuf/repeated_field.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "proto/pblite/message.h"

namespace pblite {

enum TokenKind {
  NONE = 0,
  ARRAY_START = 1,
  ARRAY_END = 2,
  COMMA = 3,
  QUOTE = 4,
  NUMBER = 5,
  NULL_VALUE = 6,
  TRUE_VALUE = 7,
  FALSE_VALUE = 8,
};

// Reads one message's text from a stream, block by block. After any function has returned false the
// reader is of no more use. What it has not read goes back to the stream when it is destroyed.
class Reader {
 public:
  Reader(bool compact_bools, google::protobuf::io::ZeroCopyInputStream* input);
  ~Reader();
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  // The next value, which must be of the form that its field's type has.
  bool ReadInt32(int32_t* value);
  bool ReadUint32(uint32_t* value);
  bool ReadInt64(int64_t* value);
  bool ReadUint64(uint64_t* value);
  bool ReadFixed64(uint64_t* value);
  bool ReadDouble(double* value);
  bool ReadFloat(float* value);
  bool ReadBool(bool* value);
  // The value lasts until the next call.
  bool ReadString(std::string_view* value);
  bool ReadMessage(google::protobuf::Message& message, ReadField* read_field);

  template <typename Message>
  bool ReadMessage(Message* message) {
    return ReadMessage(*message, Message::ReadPbLiteField);
  }

  // The same for a repeated field, to which the values are added: read is the function for one.
  template <typename Value>
  bool ReadList(google::protobuf::RepeatedField<Value>* values, bool (Reader::*read)(Value*)) {
    return ReadElements([=, this] {
      Value value;
      if (!(this->*read)(&value)) return false;
      values->Add(value);
      return true;
    });
  }
  bool ReadList(google::protobuf::RepeatedPtrField<std::string>* values);
  template <typename Message>
  bool ReadList(google::protobuf::RepeatedPtrField<Message>* messages) {
    return ReadElements([=, this] { return ReadMessage(messages->Add()); });
  }

 private:
  // The next byte, or -1 at the end of the input.
  int Peek();
  bool Skip(std::string_view word);

  // Recognises the next token. Keywords are always consumed, numbers never.
  bool ReadToken(bool consume, TokenKind* kind);
  bool Expect(TokenKind kind);

  // Moves to the next value of a message's array. Position counts the commas so far; it becomes -1
  // at the array's end.
  bool NextField(int* position);

  template <typename ReadElement>
  bool ReadElements(ReadElement read_element) {
    bool more;
    if (!OpenList(&more)) return false;
    while (more) {
      if (!read_element() || !NextElement(&more)) return false;
    }
    return true;
  }
  bool OpenList(bool* more);
  bool NextElement(bool* more);

  // The text lasts until the next call.
  bool ReadNumber(std::string_view* text);
  bool ReadQuotedNumber(std::string_view* text);
  template <typename Integer>
  bool ReadInteger(Integer* value);
  template <typename Float>
  bool ReadFloatingPoint(Float* value);

  // Adds what an escape stands for to text_. High is the high surrogate that the escape right
  // before it stood for, or 0, and becomes that for the next one.
  bool ReadEscape(uint32_t* high);

  google::protobuf::io::ZeroCopyInputStream* const input_;
  const bool compact_bools_;
  const char* next_ = nullptr;  // the unread bytes of the current block
  const char* end_ = nullptr;
  int depth_ = 0;
  TokenKind kind_ = NONE;  // of the value that is read next
  std::string text_;       // of a number or string that can't be used where it stands
};

}  // namespace pblite

#endif  // PROTO_PBLITE_READER_H_
