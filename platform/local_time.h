#ifndef PLATFORM_LOCAL_TIME_H_
#define PLATFORM_LOCAL_TIME_H_

#include <string>

namespace platform {

// The local time now, in a format of strftime's, with English names whatever the host's locale is.
// Empty where the system can't tell it.
std::string FormatLocalTime(const char* format);

}  // namespace platform

#endif  // PLATFORM_LOCAL_TIME_H_
