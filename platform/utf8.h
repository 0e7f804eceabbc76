#ifndef PLATFORM_UTF8_H_
#define PLATFORM_UTF8_H_

#include <string>
#include <string_view>

namespace platform {

// The text with U+FFFD in the place of each sequence that isn't UTF-8: one for a character that
// breaks off, and one for each byte that begins none. No valid character is lost with them.
std::string ValidUtf8(std::string_view text);

}  // namespace platform

#endif  // PLATFORM_UTF8_H_
