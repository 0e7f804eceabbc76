/*
 * Formats the clock's time through a stream with a locale of its own, so the global locale neither
 * matters nor changes, and localtime_r shares no buffer between threads.
 */
#include "platform/local_time.h"

#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>

namespace platform {

std::string FormatLocalTime(const char* format) {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  if (localtime_r(&now, &local) == nullptr) return "";
  std::ostringstream text;
  text.imbue(std::locale::classic());
  text << std::put_time(&local, format);
  return text.str();
}

}  // namespace platform
