#ifndef SYNCER_CORE_BASE_ORDER_H_
#define SYNCER_CORE_BASE_ORDER_H_

#include <string>

namespace syncer {

// Order keys place items in lists that the user arranges: short strings of ASCII letters, compared
// byte by byte. There is always room for another key between two that Generate made.
class Order {
 public:
  // A key strictly between the two. An empty one stands for no neighbour on that side. Neighbours
  // that are equal or in the wrong order give "aaa", the key of a list's first item.
  static std::string Generate(const std::string& before, const std::string& after);

  // The mirror image of a key: it sorts the opposite way, prefixes included.
  static std::string Invert(const std::string& key);

 private:
  static char NextChar(char c);
  static char PrevChar(char c);
  static std::string Increment(const std::string& key);
  static std::string Decrement(const std::string& key);
  static bool IsBetween(const std::string& before, const std::string& candidate,
                        const std::string& after);
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_ORDER_H_
