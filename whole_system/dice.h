#ifndef WHOLE_SYSTEM_DICE_H_
#define WHOLE_SYSTEM_DICE_H_

#include <cstddef>
#include <random>

namespace syncer::testing {

// Seeded chance, for one thread.
class Dice {
 public:
  explicit Dice(unsigned seed) : random_(seed) {}

  unsigned NewSeed() { return random_(); }
  // From 0 to count - 1.
  int Draw(size_t count) { return static_cast<int>(random_() % count); }
  // The same, but mostly one of the first few: in life most edits go to the same few objects.
  int DrawFavourite(size_t count) { return Draw(Draw(count) + 1); }
  bool OneIn(int count) { return Draw(count) == 0; }

 private:
  std::mt19937 random_;
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_DICE_H_
