#ifndef SYNCER_CORE_BASE_TIMESTAMP_H_
#define SYNCER_CORE_BASE_TIMESTAMP_H_

#include <cstdint>

namespace syncer {

// The wall clock: whole microseconds since 1970-01-01 UTC.
int64_t timestamp();

// Puts another clock behind timestamp(), for the whole process; null brings the real one back.
void SetClock(int64_t (*clock)());

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_TIMESTAMP_H_
