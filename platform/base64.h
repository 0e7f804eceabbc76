#ifndef PLATFORM_BASE64_H_
#define PLATFORM_BASE64_H_

#include <string>

namespace platform {

// The RFC 4648 alphabet, with padding.
std::string Base64Encode(const std::string& data);

}  // namespace platform

#endif  // PLATFORM_BASE64_H_
