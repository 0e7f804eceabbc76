#include "platform/utf8.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace platform {
namespace {

// The well-formed sequences of RFC 3629. The limits of the second byte rule out surrogates, forms
// that are longer than needed, and numbers above U+10FFFF.
struct Form {
  unsigned char first_lead, last_lead, lowest_second, highest_second;
  size_t length;
};
constexpr Form kForms[] = {
    {0xC2, 0xDF, 0x80, 0xBF, 2}, {0xE0, 0xE0, 0xA0, 0xBF, 3}, {0xE1, 0xEC, 0x80, 0xBF, 3},
    {0xED, 0xED, 0x80, 0x9F, 3}, {0xEE, 0xEF, 0x80, 0xBF, 3}, {0xF0, 0xF0, 0x90, 0xBF, 4},
    {0xF1, 0xF3, 0x80, 0xBF, 4}, {0xF4, 0xF4, 0x80, 0x8F, 4},
};

bool IsBetween(unsigned char byte, unsigned char low, unsigned char high) {
  return low <= byte && byte <= high;
}

// Eight bytes at a time, as every script passes through here and is nearly all ASCII.
size_t SkipAscii(std::string_view text, size_t position) {
  for (uint64_t bytes; position + sizeof(bytes) <= text.size(); position += sizeof(bytes)) {
    std::memcpy(&bytes, &text[position], sizeof(bytes));
    if ((bytes & 0x8080808080808080) != 0) break;
  }
  while (position < text.size() && IsBetween(text[position], 0, 0x7F)) ++position;
  return position;
}

struct Sequence {
  size_t length;
  bool valid;
};

// The sequence at the start of a text that begins with a byte outside ASCII.
Sequence FirstSequence(std::string_view text) {
  for (const Form& form : kForms) {
    if (!IsBetween(text[0], form.first_lead, form.last_lead)) continue;
    if (text.size() < 2 || !IsBetween(text[1], form.lowest_second, form.highest_second)) break;
    size_t length = 2;
    while (length < form.length && length < text.size() && IsBetween(text[length], 0x80, 0xBF))
      ++length;
    return {length, length == form.length};
  }
  return {1, false};
}

}  // namespace

std::string ValidUtf8(std::string_view text) {
  std::string result;
  size_t copied = 0;
  for (size_t position = SkipAscii(text, 0); position < text.size();) {
    const Sequence sequence = FirstSequence(text.substr(position));
    if (!sequence.valid) {
      result.append(text, copied, position - copied).append("\xEF\xBF\xBD");
      copied = position + sequence.length;
    }
    position = SkipAscii(text, position + sequence.length);
  }
  result.append(text, copied);
  return result;
}

}  // namespace platform
