#ifndef PLATFORM_GZIP_H_
#define PLATFORM_GZIP_H_

#include <string>

// The gzip format, held whole in memory.

std::string Gzip(const std::string& data);

// False where the data isn't one whole gzip stream.
bool Gunzip(const std::string& data, std::string* out);

#endif  // PLATFORM_GZIP_H_
