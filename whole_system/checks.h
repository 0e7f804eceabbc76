#ifndef WHOLE_SYSTEM_CHECKS_H_
#define WHOLE_SYSTEM_CHECKS_H_

#include <cstdint>
#include <string>

#include "whole_system/contents.h"
#include "whole_system/device.h"

// What must hold of a device once it has calmed down. Those that return a text return what is
// wrong, or nothing.
//
// A root that the account lost may stay in a replica: the tombstone can be missed, the checksums
// then only learn to leave the root out, and what the service refused was never its to remove.
namespace syncer::testing {

// Nothing is unsent, and the checksums are the service's.
bool IsInStep(const Device& device, uint64_t service_checksum, const Ids& lost_root_ids);

std::string DifferenceFromService(const Device& device, const Payload& at_service,
                                  const Ids& lost_root_ids);
// The window has heard of every change.
std::string StaleInWindow(const Device& device, const Ids& lost_root_ids);
// The stored lists and checksums are those of the stored objects.
std::string WronglyDerived(const Device& device, const Ids& lost_root_ids);

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_CHECKS_H_
