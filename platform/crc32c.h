#ifndef PLATFORM_CRC32C_H_
#define PLATFORM_CRC32C_H_

#include <cstdint>
#include <string_view>

namespace platform {

// The CRC with the Castagnoli polynomial, as in RFC 3720.
uint32_t Crc32c(std::string_view data);

}  // namespace platform

#endif  // PLATFORM_CRC32C_H_
