#ifndef SYNCER_CORE_STORE_PARCEL_TYPE_H_
#define SYNCER_CORE_STORE_PARCEL_TYPE_H_

#include <memory>
#include <string>

#include "syncer.pb.h"

namespace syncer {

// The order of a parcel type's versions.
class ParcelType {
 public:
  virtual ~ParcelType() = default;

  // Whether version a is older than version b.
  virtual bool Compare(const std::string& a, const std::string& b) const = 0;

  // Null for a type whose parcels have no order.
  static std::unique_ptr<ParcelType> Get(Parcel_Type type);
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_PARCEL_TYPE_H_
