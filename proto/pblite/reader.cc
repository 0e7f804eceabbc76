/*
 * Fills protobuf messages from nested arrays in which a value's position tells its field.
 * ParseArray and ParseStream build a Reader for a single message; ReadMessage walks the array with
 * NextField and hands each value to the caller's read_field, which calls back the Read function
 * for its type, so nested messages recurse. Bytes are taken between next_ and end_, and Peek alone
 * fetches a new block. NextField, OpenList and NextElement leave the kind of the coming value in
 * kind_, which ReadBool relies on, so it must run right after one of them.
 */
#include "proto/pblite/reader.h"

#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

using google::protobuf::io::ArrayInputStream;
using google::protobuf::io::ZeroCopyInputStream;

namespace pblite {
namespace {

// As deep as protobuf's binary form may nest, so that what one form holds the other does too.
constexpr int kMaxDepth = 100;

constexpr std::string_view kNull = "null,";

bool IsDigit(int byte) { return byte >= '0' && byte <= '9'; }

bool IsNumberByte(int byte) {
  return IsDigit(byte) || byte == '-' || byte == '.' || byte == '+' || byte == 'e' || byte == 'E';
}

// JSON's numbers, and those that end in their point ("1.", "1.e5").
bool IsNumber(std::string_view text) {
  const char* next = text.data();
  const char* const end = next + text.size();
  const auto skip_digits = [&] {
    const char* const start = next;
    while (next != end && IsDigit(*next)) ++next;
    return next != start;
  };

  if (next != end && *next == '-') ++next;
  // A leading zero stands alone: in "01" the 1 is left over, and the test for the end refuses it.
  if (next != end && *next == '0') {
    ++next;
  } else if (!skip_digits()) {
    return false;
  }
  if (next != end && *next == '.') {
    ++next;
    skip_digits();
  }
  if (next != end && (*next == 'e' || *next == 'E')) {
    ++next;
    if (next != end && (*next == '+' || *next == '-')) ++next;
    if (!skip_digits()) return false;
  }
  return next == end;
}

// Tells a number that is too large for its type from one that is too small.
bool IsLarge(std::string_view text) {
  const size_t mark = std::min(text.find_first_of("eE"), text.size());
  const std::string_view digits = text.substr(0, mark);
  int exponent = 0;
  if (mark != text.size()) {
    // from_chars takes a minus but no plus, so a plus is stepped over. There is a byte behind the
    // mark because IsNumber has asked for digits there.
    const bool plus = text[mark + 1] == '+';
    const char* const start = text.data() + mark + 1 + (plus ? 1 : 0);
    if (std::from_chars(start, text.data() + text.size(), exponent).ec != std::errc()) {
      // The exponent doesn't fit an int, so its sign alone decides: 0.001e99999999999 is large.
      return *start != '-';
    }
  }
  const auto point = static_cast<int64_t>(std::min(digits.find('.'), digits.size()));
  const auto first = static_cast<int64_t>(digits.find_first_of("123456789"));
  // Estimates the power of ten: 1e999 gives 999 + 1 - 0 = 1000, 1e-999 gives -998. A minus in
  // front shifts both positions alike. An estimate will do, as numbers out of range lie dozens of
  // powers away from 1.
  return exponent + point - first > 0;
}

const char* FindQuoteOrEscape(const char* next, const char* end) {
  while (next != end && *next != '"' && *next != '\\') ++next;
  return next;
}

// Surrogates are not refused but become three bytes like their neighbours, which ReadEscape counts
// on. 0x20AC gives E2 82 AC.
void AppendUtf8(uint32_t code, std::string* text) {
  const auto append = [text](uint32_t byte) { text->push_back(static_cast<char>(byte)); };
  if (code < 0x80) {
    append(code);
    return;
  }
  if (code < 0x800) {
    append(0xC0 | code >> 6);
  } else {
    if (code < 0x10000) {
      append(0xE0 | code >> 12);
    } else {
      append(0xF0 | code >> 18);
      append(0x80 | (code >> 12 & 0x3F));
    }
    append(0x80 | (code >> 6 & 0x3F));
  }
  append(0x80 | (code & 0x3F));
}

}  // namespace

bool ParseArray(const char* data, size_t size, google::protobuf::Message& message,
                ReadField* read_field) {
  // ArrayInputStream counts in int, so a larger size would be cut by the cast.
  if (size > INT_MAX) return false;
  ArrayInputStream input(data, static_cast<int>(size));
  return ParseStream(true, &input, message, read_field);
}

bool ParseStream(bool compact_bools, ZeroCopyInputStream* input, google::protobuf::Message& message,
                 ReadField* read_field) {
  // The temporary Reader dies before this returns, so the caller finds the stream right behind the
  // array.
  return Reader(compact_bools, input).ReadMessage(message, read_field);
}

Reader::Reader(bool compact_bools, ZeroCopyInputStream* input)
    : input_(input), compact_bools_(compact_bools) {}

Reader::~Reader() {
  // BackUp is only allowed straight after a successful Next. That holds here, since Peek calls
  // Next only once the block is used up.
  if (next_ != end_) input_->BackUp(static_cast<int>(end_ - next_));
}

int Reader::Peek() {
  // A loop, because a stream may hand out empty blocks.
  while (next_ == end_) {
    const void* block;
    int size;
    if (!input_->Next(&block, &size)) return -1;
    next_ = static_cast<const char*>(block);
    end_ = next_ + size;
  }
  // Without the cast a byte 0xFF could come out as -1 and pass for the end of the input.
  return static_cast<unsigned char>(*next_);
}

bool Reader::Skip(std::string_view word) {
  for (const char byte : word) {
    if (Peek() != byte) return false;
    ++next_;
  }
  return true;
}

bool Reader::ReadToken(bool consume, TokenKind* kind) {
  const int byte = Peek();
  switch (byte) {
    case -1:
      *kind = NONE;
      // The end of the input is a token, not a failure; the callers refuse it where they need
      // something else.
      return true;
    case '[':
      *kind = ARRAY_START;
      break;
    case ']':
      *kind = ARRAY_END;
      break;
    case ',':
      *kind = COMMA;
      break;
    case '"':
      *kind = QUOTE;
      break;
    case 'n':
      *kind = NULL_VALUE;
      return Skip("null");
    case 't':
      *kind = TRUE_VALUE;
      return Skip("true");
    case 'f':
      *kind = FALSE_VALUE;
      return Skip("false");
    default:
      *kind = NUMBER;
      // Whitespace ends up here too and is refused, as are braces.
      return IsDigit(byte) || byte == '-' || byte == 'I';
  }
  if (consume) ++next_;
  return true;
}

bool Reader::Expect(TokenKind kind) {
  TokenKind found;
  return ReadToken(true, &found) && found == kind;
}

bool Reader::NextField(int* position) {
  for (;;) {
    // A fast path for runs of empty fields. A "null," that is split between two blocks goes
    // through ReadToken below, with the same result.
    while (end_ - next_ >= std::ssize(kNull) && memcmp(next_, kNull.data(), kNull.size()) == 0) {
      next_ += kNull.size();
      ++*position;
    }
    if (!ReadToken(false, &kind_)) return false;
    switch (kind_) {
      case NONE:
        return false;
      case NULL_VALUE:
        // The word is already consumed but the position stays, as only commas move it.
        break;
      case COMMA:
        ++next_;
        ++*position;
        break;
      case ARRAY_END:
        *position = -1;
        return true;
      default:
        return true;
    }
  }
}

bool Reader::ReadMessage(google::protobuf::Message& message, ReadField* read_field) {
  // The outermost message enters with depth_ 0, so 100 more fit inside it. Lists don't count by
  // themselves.
  if (depth_ > kMaxDepth || !Expect(ARRAY_START)) return false;
  ++depth_;
  int position = 0;
  while (NextField(&position)) {
    if (position < 0) {
      // Only success lowers the depth; after a failure the reader isn't used again.
      --depth_;
      return Expect(ARRAY_END);
    }
    if (!read_field(message, position, *this)) return false;
  }
  return false;
}

bool Reader::OpenList(bool* more) {
  *more = true;
  // Looks at the first element without taking it, so that kind_ is set for ReadBool and an empty
  // list is noticed.
  if (!Expect(ARRAY_START) || !ReadToken(false, &kind_)) return false;
  if (kind_ != ARRAY_END) return true;
  *more = false;
  ++next_;
  return true;
}

bool Reader::NextElement(bool* more) {
  TokenKind kind;
  if (!ReadToken(true, &kind)) return false;
  if (kind == COMMA) {
    // The list may end in a comma.
    if (!ReadToken(false, &kind_)) return false;
    if (kind_ != ARRAY_END) return true;
    ++next_;
    kind = ARRAY_END;
  }
  *more = false;
  return kind == ARRAY_END;
}

bool Reader::ReadNumber(std::string_view* text) {
  if (Peek() == 'I') {
    *text = "inf";
    return Skip("Infinity");
  }
  // Collects more than a number may hold, such as "1-2", and leaves the grammar to IsNumber.
  const char* const start = next_;
  while (next_ != end_ && IsNumberByte(*next_)) ++next_;
  *text = std::string_view(start, next_ - start);
  // The number may go on in the next block, and Peek would replace the block that the view points
  // into, so the text moves to text_ first.
  if (next_ == end_) {
    text_ = *text;
    while (IsNumberByte(Peek())) text_ += *next_++;
    *text = text_;
  }
  // If the text still points into the block, there are unread bytes left and this Peek can't fetch
  // another. A number must have a delimiter behind it, so one cut off by the end of the input
  // fails.
  const int after = Peek();
  return (after == ',' || after == ']' || after == '"' || after == '}') && IsNumber(*text);
}

bool Reader::ReadQuotedNumber(std::string_view* text) {
  return Expect(QUOTE) && ReadNumber(text) && Expect(QUOTE);
}

namespace {

// Takes the integer part. False where the type can't hold it.
template <typename Integer>
bool ToInteger(std::string_view text, Integer* value) {
  // from_chars takes no minus for unsigned types. Without it -0.5 gives 0, which is accepted,
  // while -1 gives 1 and fails.
  if (std::is_unsigned_v<Integer> && text.starts_with('-')) {
    return ToInteger(text.substr(1), value) && *value == 0;
  }
  return std::from_chars(text.data(), text.data() + text.size(), *value).ec == std::errc();
}

}  // namespace

template <typename Integer>
bool Reader::ReadInteger(Integer* value) {
  std::string_view text;
  return ReadNumber(&text) && ToInteger(text, value);
}

template <typename Float>
bool Reader::ReadFloatingPoint(Float* value) {
  std::string_view text;
  if (!ReadNumber(&text)) return false;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), *value);
  // from_chars leaves the value alone when it is out of range, so it is set here: 1e999 becomes
  // infinity and -1e-999 becomes -0.
  if (result.ec == std::errc::result_out_of_range) {
    *value = IsLarge(text) ? std::numeric_limits<Float>::infinity() : 0;
    if (text.starts_with('-')) *value = -*value;
    return true;
  }
  return result.ec == std::errc();
}

bool Reader::ReadInt32(int32_t* value) { return ReadInteger(value); }
bool Reader::ReadUint32(uint32_t* value) { return ReadInteger(value); }
bool Reader::ReadInt64(int64_t* value) { return ReadInteger(value); }
bool Reader::ReadUint64(uint64_t* value) { return ReadInteger(value); }
bool Reader::ReadDouble(double* value) { return ReadFloatingPoint(value); }
bool Reader::ReadFloat(float* value) { return ReadFloatingPoint(value); }

bool Reader::ReadFixed64(uint64_t* value) {
  std::string_view text;
  return ReadQuotedNumber(&text) && ToInteger(text, value);
}

bool Reader::ReadBool(bool* value) {
  // ReadToken has already consumed the keyword, so only kind_ still knows which one it was.
  if (!compact_bools_) {
    *value = kind_ == TRUE_VALUE;
    return kind_ == TRUE_VALUE || kind_ == FALSE_VALUE;
  }
  std::string_view text;
  if (kind_ != NUMBER || !ReadNumber(&text)) return false;
  *value = text == "1";
  // The text is compared rather than the value, so 1.0 and -0 are refused.
  return text == "1" || text == "0";
}

bool Reader::ReadString(std::string_view* value) {
  if (!Expect(QUOTE)) return false;
  const char* const start = next_;
  next_ = FindQuoteOrEscape(next_, end_);
  *value = std::string_view(start, next_ - start);
  // No escape and the closing quote in the same block: the view can point into the block and
  // nothing is copied.
  if (next_ != end_ && *next_ == '"') {
    ++next_;
    return true;
  }

  text_ = *value;
  uint32_t high = 0;
  while (Peek() >= 0) {
    const char* const run = next_;
    next_ = FindQuoteOrEscape(next_, end_);
    if (next_ != run) {
      text_.append(run, next_);
      // Plain bytes between two surrogates keep them from pairing. The end of a block doesn't,
      // since no bytes are appended then.
      high = 0;
    }
    if (next_ == end_) continue;
    if (*next_++ == '"') {
      *value = text_;
      return true;
    }
    if (!ReadEscape(&high)) return false;
  }
  return false;
}

bool Reader::ReadEscape(uint32_t* high) {
  // Clears the pending surrogate first, so that it pairs only with the escape right behind it.
  const uint32_t before = std::exchange(*high, 0);
  const int escape = Peek();
  if (escape < 0) return false;
  ++next_;
  if (escape != 'u') {
    constexpr std::string_view kEscapes = "\"\\/bfnrt";
    constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
    const size_t index = kEscapes.find(static_cast<char>(escape));
    if (index == kEscapes.npos) return false;
    text_ += kMeanings[index];
    return true;
  }

  char digits[4];
  for (char& digit : digits) {
    if (Peek() < 0) return false;
    digit = *next_++;
  }
  uint32_t code;
  const auto result = std::from_chars(digits, digits + sizeof(digits), code, 16);
  // from_chars stops at the first byte that isn't a hex digit, so all four must be used up: 12G4
  // ends early and fails.
  if (result.ec != std::errc() || result.ptr != digits + sizeof(digits)) return false;
  if (before != 0 && code >= 0xDC00 && code < 0xE000) {
    // Together they are one character, which replaces the high surrogate.
    text_.resize(text_.size() - 3);
    // For d83d and de00 this is 0x10000 + 0xF400 + 0x200 = 0x1F600. The three bytes dropped are
    // those that AppendUtf8 wrote for the high half.
    code = 0x10000 + ((before - 0xD800) << 10) + (code - 0xDC00);
  } else if (code >= 0xD800 && code < 0xDC00) {
    *high = code;
  }
  AppendUtf8(code, &text_);
  return true;
}

bool Reader::ReadList(google::protobuf::RepeatedPtrField<std::string>* values) {
  return ReadElements([=, this] {
    std::string_view value;
    if (!ReadString(&value)) return false;
    // Copies the value, since the view is gone with the next read.
    values->Add()->assign(value);
    return true;
  });
}

}  // namespace pblite
