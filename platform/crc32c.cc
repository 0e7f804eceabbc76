#include "platform/crc32c.h"

#include <array>

namespace platform {
namespace {

// Table n tells what a byte adds when n more follow it: that takes sixteen bytes in a step.
constexpr size_t kStep = 16;
constexpr auto kTables = [] {
  std::array<std::array<uint32_t, 256>, kStep> tables{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (auto& table : tables) {
      for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x82f63b78 : 0);
      table[byte] = crc;
    }
  }
  return tables;
}();

}  // namespace

uint32_t Crc32c(std::string_view data) {
  uint32_t crc = 0xffffffff;
  for (; data.size() >= kStep; data.remove_prefix(kStep)) {
    uint32_t next = 0;
#pragma GCC unroll 16
    for (size_t i = 0; i < kStep; ++i) {
      const uint8_t carried = i < 4 ? crc >> 8 * i : 0;
      next ^= kTables[kStep - 1 - i][static_cast<uint8_t>(data[i]) ^ carried];
    }
    crc = next;
  }
  for (const char byte : data) crc = crc >> 8 ^ kTables[0][static_cast<uint8_t>(byte ^ crc)];
  return ~crc;
}

}  // namespace platform
