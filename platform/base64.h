#ifndef PLATFORM_BASE64_H_
#define PLATFORM_BASE64_H_

#include <string>

// The RFC 4648 alphabet, with padding.
std::string Base64Encode(const std::string& data);

#endif  // PLATFORM_BASE64_H_
