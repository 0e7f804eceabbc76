/*
 * Turns a protobuf message into the text of a nested array in which a field's number is its index.
 * Text goes straight into the blocks that a ZeroCopyOutputStream lends: next_ and end_ bound the
 * free room, and WriteRaw moves on to another block when it runs out. PadToField opens a position
 * and a value function then fills it. A false result passes up through the callers and leaves in
 * the output what was already written.
 */
#include "proto/pblite/writer.h"

#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

using google::protobuf::io::StringOutputStream;
using google::protobuf::io::ZeroCopyOutputStream;

namespace pblite {
namespace {

// The parameter is unsigned, so a byte such as 0xC3 arrives as 195 and not as a negative number.
// It is then not plain and goes through EscapeUtf8Char.
bool IsPlain(unsigned char byte) {
  return byte >= 0x20 && byte < 0x80 && byte != '"' && byte != '\\';
}

bool IsContinuation(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

char* Append(std::string_view bytes, char* out) {
  return std::copy(bytes.begin(), bytes.end(), out);
}

char* EscapeControl(unsigned char byte, char* out) {
  constexpr std::string_view kHex = "0123456789abcdef";
  constexpr std::string_view kShort = "btn_fr";  // 0x08 to 0x0D; 0x0B has none
  if (byte >= 0x08 && byte <= 0x0D && byte != 0x0B) {
    *out++ = '\\';
    *out++ = kShort[byte - 0x08];
    return out;
  }
  out = Append("\\u00", out);
  *out++ = kHex[byte >> 4];
  *out++ = kHex[byte & 0xF];
  return out;
}

// Writes the character at *cursor as it stands in a string literal, in up to 6 bytes, moves the
// cursor behind it and returns the end of what it wrote; null where no character starts there.
//
// The text is run as a script, so each byte that could end the literal must be seen: a character
// that breaks off before one becomes U+FFFD, rather than take it in.
char* EscapeUtf8Char(const char** cursor, const char* end, char* out) {
  const char* const start = *cursor;
  const auto lead = static_cast<unsigned char>(*start);
  if (lead < 0x80) {
    ++*cursor;
    if (lead < 0x20) return EscapeControl(lead, out);
    if (lead == '"' || lead == '\\') *out++ = '\\';
    *out++ = *start;
    return out;
  }

  if (lead < 0xC0 || lead >= 0xF8) return nullptr;
  const int length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  // The end is checked before the byte is read. For E2 80 22 the loop stops at 22: one U+FFFD
  // stands for the two bytes before it, and the cursor stays on the quote, which the next call
  // escapes. Text that ends inside a character fails instead.
  while (++*cursor != start + length) {
    if (*cursor == end) return nullptr;
    if (!IsContinuation(**cursor)) return Append("\xEF\xBF\xBD", out);
  }
  const std::string_view character(start, length);
  // Scripts take these two for line ends, which end a literal.
  if (character == "\xE2\x80\xA8") return Append("\\u2028", out);
  if (character == "\xE2\x80\xA9") return Append("\\u2029", out);
  return Append(character, out);
}

}  // namespace

bool SerializeString(const google::protobuf::Message& message, WriteFields* write_fields,
                     std::string* output) {
  // StringOutputStream appends, so the old text has to go first.
  output->clear();
  StringOutputStream stream(output);
  return SerializeStream(true, message, write_fields, &stream);
}

bool SerializeStream(bool compact_bools, const google::protobuf::Message& message,
                     WriteFields* write_fields, ZeroCopyOutputStream* output) {
  // The temporary Writer is destroyed when this statement ends, so its unused room is back with
  // the stream before the caller looks at the output.
  return Writer(compact_bools, output).WriteMessage(message, write_fields);
}

Writer::Writer(bool compact_bools, ZeroCopyOutputStream* output)
    : output_(output), compact_bools_(compact_bools) {}

Writer::~Writer() {
  if (next_ != end_) output_->BackUp(static_cast<int>(end_ - next_));
}

bool Writer::WriteAcrossBlocks(std::string_view bytes) {
  while (std::ssize(bytes) > end_ - next_) {
    const size_t part = end_ - next_;
    std::copy_n(bytes.data(), part, next_);
    bytes.remove_prefix(part);
    // Cleared before Next, so that after a failure the destructor finds no room to give back.
    next_ = end_ = nullptr;
    void* block;
    int size;
    if (!output_->Next(&block, &size)) return false;
    next_ = static_cast<char*>(block);
    end_ = next_ + size;
  }
  return WriteRaw(bytes);
}

template <typename Format>
bool Writer::WriteFormatted(Format format) {
  if (end_ - next_ >= kRoom) {
    next_ = format(next_);
    return true;
  }
  char buffer[kRoom];
  return WriteRaw(std::string_view(buffer, format(buffer) - buffer));
}

bool Writer::PadToField(int field_number) {
  constexpr std::string_view kNulls = ",null,null,null,null,null,null,null,null";
  constexpr int kNullSize = 5;
  // As the first field, number 2 has 2 positions to skip: a null without a comma, then one with,
  // then the comma before the value. Number 5 after it has 5 - 3 = 2. A number that was passed
  // already gives a negative count and fails.
  int skipped = field_number - next_position_;
  if (skipped < 0) return false;
  if (next_position_ == 0 && skipped > 0) {
    if (!WriteRaw("null")) return false;
    --skipped;
  }
  next_position_ = field_number + 1;
  // kNulls holds 8: of 20 skipped, two rounds write 16 and the substr below the other 4.
  for (; skipped > std::ssize(kNulls) / kNullSize; skipped -= std::ssize(kNulls) / kNullSize) {
    if (!WriteRaw(kNulls)) return false;
  }
  return WriteRaw(kNulls.substr(0, skipped * kNullSize)) && WriteRaw(",");
}

bool Writer::WriteMessage(const google::protobuf::Message& message, WriteFields* write_fields) {
  // A nested message counts from 0 again; the parent's count comes back afterwards for its next
  // PadToField.
  const int outer_position = std::exchange(next_position_, 0);
  if (!WriteRaw("[") || !write_fields(message, *this)) return false;
  next_position_ = outer_position;
  return WriteRaw("]");
}

template <typename Integer>
bool Writer::WriteInteger(Integer value) {
  return WriteFormatted([=](char* out) { return std::to_chars(out, out + kRoom, value).ptr; });
}

bool Writer::WriteFloatingPoint(double value, int digits) {
  // NaN and both infinities share this one word, so the sign is lost.
  if (!std::isfinite(value)) return WriteRaw("Infinity");
  // std::to_chars ignores the locale and in this format drops trailing zeros, so 1 stays 1. The
  // longest result has a sign, 21 digits, a point and an exponent like e-308: 28 bytes of the 32
  // in kRoom.
  return WriteFormatted([=](char* out) {
    return std::to_chars(out, out + kRoom, value, std::chars_format::general, digits).ptr;
  });
}

bool Writer::WriteInt32(int32_t value) { return WriteInteger(value); }
bool Writer::WriteUint32(uint32_t value) { return WriteInteger(value); }
bool Writer::WriteInt64(int64_t value) { return WriteInteger(value); }
bool Writer::WriteUint64(uint64_t value) { return WriteInteger(value); }
bool Writer::WriteDouble(double value) { return WriteFloatingPoint(value, 18); }
bool Writer::WriteDouble21(double value) { return WriteFloatingPoint(value, 21); }
bool Writer::WriteFloat(float value) { return WriteFloatingPoint(value, 18); }

bool Writer::WriteFixed64(uint64_t value) {
  return WriteRaw("\"") && WriteInteger(value) && WriteRaw("\"");
}

bool Writer::WriteBool(bool value) {
  if (compact_bools_) return WriteRaw(value ? "1" : "0");
  return WriteRaw(value ? "true" : "false");
}

bool Writer::WriteString(const std::string& value) {
  if (!WriteRaw("\"")) return false;
  const char* cursor = value.data();
  const char* const end = cursor + value.size();
  while (cursor != end) {
    const char* const plain = cursor;
    while (cursor != end && IsPlain(*cursor)) ++cursor;
    if (!WriteRaw(std::string_view(plain, cursor - plain))) return false;
    if (cursor == end) break;
    char escaped[6];
    const char* const escaped_end = EscapeUtf8Char(&cursor, end, escaped);
    if (escaped_end == nullptr) return false;
    if (!WriteRaw(std::string_view(escaped, escaped_end - escaped))) return false;
  }
  return WriteRaw("\"");
}

}  // namespace pblite
