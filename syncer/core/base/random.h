#ifndef SYNCER_CORE_BASE_RANDOM_H_
#define SYNCER_CORE_BASE_RANDOM_H_

#include <cstddef>
#include <cstdint>
#include <random>
#include <string>

// One generator for the whole process. Any thread may draw; every draw is whole.
namespace syncer {

// The generator, seeded at its first use. Only the functions below draw from it, under their lock.
std::mt19937& RandomEngine();

uint32_t RandomUint32();

// From 0 to max, both included.
uint32_t RandomInt(uint32_t max);

// A digit or an ASCII letter.
char RandomChar();

std::string RandomString(size_t length);

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_RANDOM_H_
