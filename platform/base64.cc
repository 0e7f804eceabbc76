/*
 * Encodes bytes as base64 text, three bytes into four characters at a time.
 */
#include "platform/base64.h"

#include <cstdint>

namespace platform {

std::string Base64Encode(const std::string& data) {
  static constexpr char kAlphabet[] =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const auto* const bytes = reinterpret_cast<const uint8_t*>(data.data());
  const size_t size = data.size();
  // Rounds up to whole groups: 4 bytes give (4 + 2) / 3 * 4 = 8 characters. Places that the last
  // group doesn't write keep their '=', and so become the padding: "f" gives "Zg==".
  std::string out((size + 2) / 3 * 4, '=');
  char* next = out.data();
  for (size_t i = 0; i < size; i += 3, next += 4) {
    const bool has_second = i + 1 < size;
    const bool has_third = i + 2 < size;
    const uint32_t group =
        bytes[i] << 16 | (has_second ? bytes[i + 1] << 8 : 0) | (has_third ? bytes[i + 2] : 0);
    next[0] = kAlphabet[group >> 18];
    next[1] = kAlphabet[group >> 12 & 63];
    if (has_second) next[2] = kAlphabet[group >> 6 & 63];
    if (has_third) next[3] = kAlphabet[group & 63];
  }
  return out;
}

}  // namespace platform
