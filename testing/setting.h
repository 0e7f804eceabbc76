#ifndef TESTING_SETTING_H_
#define TESTING_SETTING_H_

#include <cstdlib>

namespace syncer::testing {

// A number from the environment, by which a random test is run longer or with another seed.
inline int Setting(const char* name, int otherwise) {
  const char* const value = std::getenv(name);
  return value != nullptr ? std::atoi(value) : otherwise;
}

}  // namespace syncer::testing

#endif  // TESTING_SETTING_H_
