#ifndef PLATFORM_CONSOLE_H_
#define PLATFORM_CONSOLE_H_

#include <string_view>

namespace platform {

// The numbers are those of ECMA-48.
enum class ConsoleColor { kDefault = 0, kRed = 31, kGreen = 32, kYellow = 33, kGray = 37 };

// Writes a line to standard output at once and in one piece; in colour only to a terminal.
void WriteConsoleLine(std::string_view text, ConsoleColor color = ConsoleColor::kDefault);

}  // namespace platform

#endif  // PLATFORM_CONSOLE_H_
