/*
 * Draws random numbers and text from one Mersenne Twister that is seeded at its first use; every
 * draw here ends in RandomInt, which holds the lock.
 */
#include "syncer/core/base/random.h"

#include <limits>

#include "syncer/core/base/mutex.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

// Never destroyed, like the generator: threads may draw until the process is gone.
Mutex* RandomMutex() {
  static Mutex* const mutex = new Mutex;
  return mutex;
}

}  // namespace

std::mt19937& RandomEngine() {
  static std::mt19937* const engine = [] {
    std::random_device device;
    // Mixes in the current second, so the seed doesn't rest on the random device alone.
    std::seed_seq seed{device(), static_cast<uint32_t>(timestamp() / 1000000)};
    return new std::mt19937(seed);
  }();
  return *engine;
}

uint32_t RandomUint32() { return RandomInt(std::numeric_limits<uint32_t>::max()); }

uint32_t RandomInt(uint32_t max) {
  Lock lock(RandomMutex());
  return std::uniform_int_distribution<uint32_t>(0, max)(RandomEngine());
}

char RandomChar() {
  static constexpr char kAlphabet[] =
      "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  // 62 leaves out the null that ends kAlphabet, so indexes run from 0 to 61.
  return kAlphabet[RandomUint32() % 62];
}

std::string RandomString(size_t length) {
  std::string result(length, '\0');
  for (char& c : result) c = RandomChar();
  return result;
}

}  // namespace syncer
