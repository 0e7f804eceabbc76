/*
 * Turns text into a comparable form and cuts it into words for searching. ForEachToken normalises
 * the whole text before it splits it, so it looks only for the separators that normalising leaves
 * behind. Normalize goes byte by byte through ASCII; other text is decoded, mapped through the
 * sorted tables and encoded again, one code point at a time. Text that can't be decoded becomes an
 * empty string and so has no words.
 */
#include "syncer/core/search/search_text.h"

#include <re2/re2.h>

#include <algorithm>
#include <bit>
#include <ios>
#include <iterator>
#include <sstream>

#include "syncer/core/base/log.h"
#include "syncer/core/search/search_tables.h"

namespace syncer {
namespace {

constexpr uint32_t kMaxCodePoint = 0x10FFFF;

// The parameter must be unsigned: where char is signed, a byte such as 0xC3 would be negative and
// pass for ASCII.
bool IsAscii(const std::string& text) {
  return std::all_of(text.begin(), text.end(), [](unsigned char c) { return c < 0x80; });
}

// The binary search needs a table sorted by "from". A code point without an entry, even one past
// the last, comes back unchanged.
template <size_t size>
uint32_t Map(const CodePointPair (&table)[size], uint32_t code_point) {
  const CodePointPair* pair = std::lower_bound(
      std::begin(table), std::end(table), code_point,
      [](const CodePointPair& entry, uint32_t value) { return entry.from < value; });
  return pair != std::end(table) && pair->from == code_point ? pair->to : code_point;
}

// Takes the next code point off the text. It accepts overlong forms and surrogates: names come from
// many systems, and one that can't be read can't be found.
bool DecodeUtf8(const std::string& text, size_t* position, uint32_t* code_point) {
  const unsigned char first = text[(*position)++];
  *code_point = first;
  if (first < 0x80) return true;
  if (first < 0xC0) return false;
  // The leading one bits give the length: 0xE2 has three, so two more bytes follow. 0xFE and 0xFF
  // count as six bytes long, and the mask 0x03 keeps a bit of theirs that lifts the result to
  // 0x80000000 or more, so the range check at the end refuses them.
  const int length = std::min(std::countl_one(first), 6);
  *code_point = first & (length < 5 ? 0x7F >> length : 0x03);
  for (int i = 1; i < length; ++i) {
    if (*position == text.size()) return false;
    const unsigned char next = text[(*position)++];
    if ((next & 0xC0) != 0x80) return false;
    *code_point = *code_point << 6 | (next & 0x3F);
  }
  return *code_point <= kMaxCodePoint;
}

void AppendUtf8(uint32_t code_point, std::string* out) {
  if (code_point < 0x80) {
    *out += static_cast<char>(code_point);
    return;
  }
  // 0xF80 shifted by 1, 2 or 3 ends in the byte 0xC0, 0xE0 or 0xF0, and the cast drops the bits
  // above. 0xE9 has one following byte: 0xC0 | 3 gives 0xC3, then 0x80 | 0x29 gives 0xA9.
  const int following = code_point < 0x800 ? 1 : code_point < 0x10000 ? 2 : 3;
  *out += static_cast<char>(0xF80 >> following | code_point >> (6 * following));
  for (int i = following - 1; i >= 0; --i)
    *out += static_cast<char>(0x80 | (code_point >> (6 * i) & 0x3F));
}

std::string NormalizeUtf8(const std::string& text) {
  std::string normalized;
  for (size_t position = 0; position < text.size();) {
    uint32_t code_point;
    // A single bad sequence discards the whole text, including what was already normalised.
    if (!DecodeUtf8(text, &position, &code_point)) {
      std::ostringstream bytes;
      for (unsigned char c : text) bytes << "\\x" << std::hex << static_cast<int>(c);
      LOG(ERROR) << "Error converting UTF-8 to UTF-32: " << bytes.str();
      return "";
    }
    if (code_point == '/' || code_point == '-' || code_point == 0xA0) code_point = ' ';
    AppendUtf8(FoldToBaseCodePoint(ToLowerCodePoint(code_point)), &normalized);
  }
  return normalized;
}

}  // namespace

int NormalizeAsciiChar(int c) {
  if (c == '/' || c == '-') return ' ';
  return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
}

uint32_t ToLowerCodePoint(uint32_t code_point) { return Map(kLowerCase, code_point); }

uint32_t FoldToBaseCodePoint(uint32_t code_point) { return Map(kBase, code_point); }

std::string Normalize(const std::string& text) {
  if (!IsAscii(text)) return NormalizeUtf8(text);
  std::string normalized = text;
  std::transform(text.begin(), text.end(), normalized.begin(), NormalizeAsciiChar);
  return normalized;
}

void ForEachToken(const std::string& text,
                  const std::function<void(const std::string&)>& callback) {
  // [:punct:] adds ASCII symbols such as "$" and "+", which \p{P} leaves out. Other symbols stay,
  // so "$100" becomes "100" but "€100" is kept.
  static const RE2 leading_punctuation("[\\p{P}[:punct:]]+");
  static constexpr char kWhiteSpace[] = " \t\n\v\f\r";

  const std::string normalized = Normalize(text);
  size_t end = 0;
  for (;;) {
    const size_t begin = normalized.find_first_not_of(kWhiteSpace, end);
    if (begin == std::string::npos) return;
    // The last word may run to the end of the text, where the search returns npos; the minimum
    // turns that into the size.
    end = std::min(normalized.find_first_of(kWhiteSpace, begin), normalized.size());
    re2::StringPiece word(normalized.data() + begin, end - begin);
    RE2::Consume(&word, leading_punctuation);
    // A word of nothing but punctuation, such as "...", is empty by now and is not reported.
    if (!word.empty()) callback(std::string(word.data(), word.size()));
  }
}

}  // namespace syncer
