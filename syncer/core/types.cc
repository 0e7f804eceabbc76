/*
 * Holds the answers in which sections differ from other kinds: a section's root is its thread, and
 * an antimatter section has the part checksum 0.
 */
#include "syncer/core/types.h"

#include "syncer/core/log.h"

namespace syncer::types {

std::string Section::root_id(const Object& object) const { return Cast(object).thread_id(); }

uint64_t Section::part_checksum(const Object& object) const {
  return Cast(object).is_antimatter_section() ? 0 : Cast(object).part_checksum();
}

std::string CellSection::root_id(const Object& object) const {
  LOG(WARN) << "root_id should not be called on cell section " << Cast(object).id();
  return "";
}

}  // namespace syncer::types
