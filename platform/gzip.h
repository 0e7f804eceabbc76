#ifndef PLATFORM_GZIP_H_
#define PLATFORM_GZIP_H_

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform {

// The gzip format, held whole in memory.

std::string Gzip(const std::string& data);

// False where the data isn't one whole gzip stream, or holds more than max_size bytes.
bool Gunzip(const std::string& data, std::string* out, size_t max_size = SIZE_MAX);

}  // namespace platform

#endif  // PLATFORM_GZIP_H_
