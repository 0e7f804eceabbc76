#include "platform/base64.h"

#include <cstdint>

std::string Base64Encode(const std::string& data) {
  static constexpr char kAlphabet[] =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string out;
  out.reserve((data.size() + 2) / 3 * 4);
  for (size_t i = 0; i < data.size(); i += 3) {
    uint32_t group = 0;
    for (size_t j = i; j < i + 3; ++j) {
      group = group << 8 | (j < data.size() ? static_cast<uint8_t>(data[j]) : 0);
    }
    for (int shift = 18; shift >= 0; shift -= 6) out += kAlphabet[group >> shift & 63];
  }
  const size_t padding = (3 - data.size() % 3) % 3;
  out.replace(out.size() - padding, padding, padding, '=');
  return out;
}
