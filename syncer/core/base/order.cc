#include "syncer/core/base/order.h"

namespace syncer {
namespace {

// The key of a list's first item, and the answer where there is no better one.
constexpr char kStart[] = "aaa";

}  // namespace

std::string Order::Generate(const std::string& before, const std::string& after) {
  if (before.empty() && after.empty()) return kStart;
  if (!before.empty() && !after.empty() && before >= after) return kStart;

  // A key as short as a neighbour's, where there is one; else a longer one.
  if (!before.empty()) {
    const std::string next = Increment(before);
    if (IsBetween(before, next, after)) return next;
  }
  if (!after.empty()) {
    const std::string previous = Decrement(after);
    if (IsBetween(before, previous, after)) return previous;
  }
  if (!before.empty()) {
    const std::string extended = before + "aaaa";
    if (IsBetween(before, extended, after)) return extended;
  }
  // Below a final "B", the lowest digit, there is only "A", and a key must not end in that.
  if (!after.empty() && after.back() == 'B') {
    const std::string below = after.substr(0, after.size() - 1) + "Aaaaaaa";
    if (IsBetween(before, below, after)) return below;
  }
  return kStart;
}

std::string Order::Invert(const std::string& key) {
  std::string result;
  result.reserve(key.size() + 1);
  for (const char c : key) {
    const bool letter = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    result += letter ? static_cast<char>('A' + 'z' - c) : 'a';
  }
  // It sorts after every letter, and so puts a key behind its extensions.
  result += '~';
  return result;
}

char Order::NextChar(char c) { return c == 'Z' ? 'a' : static_cast<char>(c + 1); }

char Order::PrevChar(char c) { return c == 'a' ? 'Z' : static_cast<char>(c - 1); }

// The next key of the same length, or "" where there is none. The digits are B-Z and a-z: a key
// that ended in "A" would leave no room below it.
std::string Order::Increment(const std::string& key) {
  std::string result = key;
  for (size_t i = result.size(); i-- > 0;) {
    if (result[i] != 'z') {
      result[i] = NextChar(result[i]);
      return result;
    }
    result[i] = 'B';
  }
  return "";
}

// The previous key of the same length, or "" where there is none.
std::string Order::Decrement(const std::string& key) {
  std::string result = key;
  for (size_t i = result.size(); i-- > 0;) {
    if (result[i] != 'A' && result[i] != 'B') {
      result[i] = PrevChar(result[i]);
      return result;
    }
    result[i] = 'z';
  }
  return "";
}

bool Order::IsBetween(const std::string& before, const std::string& candidate,
                      const std::string& after) {
  if (candidate.empty()) return false;
  // No key would ever fit between a key and the same key with an "A" behind it.
  if (!before.empty() && (candidate <= before || candidate == before + "A")) return false;
  return after.empty() || candidate < after;
}

}  // namespace syncer
