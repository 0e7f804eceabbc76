/*
 * Builds the whole line first, with the colour codes around the text and the newline last, then
 * hands it over in a single write and flushes.
 */
#include "platform/console.h"

#include <unistd.h>

#include <cstdio>
#include <string>

#include "platform/utf8.h"

namespace platform {

void WriteConsoleLine(std::string_view text, ConsoleColor color) {
  std::string line = ValidUtf8(text);
  if (color != ConsoleColor::kDefault && isatty(STDOUT_FILENO))
    line = "\x1B[" + std::to_string(static_cast<int>(color)) + "m" + line + "\x1B[0m";
  line += '\n';
  std::fwrite(line.data(), 1, line.size(), stdout);
  std::fflush(stdout);
}

}  // namespace platform
