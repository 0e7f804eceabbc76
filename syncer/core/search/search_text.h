#ifndef SYNCER_CORE_SEARCH_SEARCH_TEXT_H_
#define SYNCER_CORE_SEARCH_SEARCH_TEXT_H_

#include <cstdint>
#include <functional>
#include <string>

namespace syncer {

// Makes names and queries comparable: neither letter case nor accents matter, and "/", "-" and the
// no-break space separate words like a space.

int NormalizeAsciiChar(int c);

uint32_t ToLowerCodePoint(uint32_t code_point);

// The letter without its accents.
uint32_t FoldToBaseCodePoint(uint32_t code_point);

// Nothing where the text isn't UTF-8.
std::string Normalize(const std::string& text);

// Visits the words of the normalised text, without the punctuation that they begin with.
void ForEachToken(const std::string& text, const std::function<void(const std::string&)>& callback);

}  // namespace syncer

#endif  // SYNCER_CORE_SEARCH_SEARCH_TEXT_H_
