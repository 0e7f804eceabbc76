#ifndef PLATFORM_GUID_H_
#define PLATFORM_GUID_H_

#include <string>

namespace platform {

// A random GUID, version 4 of RFC 4122, as in "3f2504e0-4f89-41d3-9a0c-0305e82c3301".
std::string NewGuid();

}  // namespace platform

#endif  // PLATFORM_GUID_H_
