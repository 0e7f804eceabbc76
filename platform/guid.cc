/*
 * Draws 128 random bits as four words, overwrites six of them with version and variant, and prints
 * 36 characters and the closing null.
 */
#include "platform/guid.h"

#include <cstdio>
#include <random>

namespace platform {

std::string NewGuid() {
  std::random_device random;
  unsigned words[4];
  for (unsigned& word : words) word = random();
  words[1] = (words[1] & 0xffff0fff) | 0x00004000;  // the version
  words[2] = (words[2] & 0x3fffffff) | 0x80000000;  // the variant
  char text[37];
  // Halving the middle words makes the groups of 8, 4, 4, 4 and 12 digits.
  std::snprintf(text, sizeof(text), "%08x-%04x-%04x-%04x-%04x%08x", words[0], words[1] >> 16,
                words[1] & 0xffff, words[2] >> 16, words[2] & 0xffff, words[3]);
  return text;
}

}  // namespace platform
