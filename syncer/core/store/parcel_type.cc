/*
 * Picks the comparison of versions by parcel type; one numeric order serves all types that have
 * one.
 */
#include "syncer/core/store/parcel_type.h"

namespace syncer {
namespace {

// Versions are decimal numbers without leading zeros.
class NumberedParcelType final : public ParcelType {
 public:
  bool Compare(const std::string& a, const std::string& b) const override {
    // Fewer digits mean a smaller number: 9 is older than 10, though as text it would sort behind.
    return a.size() != b.size() ? a.size() < b.size() : a < b;
  }
};

}  // namespace

std::unique_ptr<ParcelType> ParcelType::Get(Parcel_Type type) {
  switch (type) {
    case Parcel::THUMBNAIL:
    case Parcel::ELEMENT_RESOURCE_MANIFEST:
    case Parcel::CANNED_SECTIONS:
      return std::make_unique<NumberedParcelType>();
    default:
      return nullptr;
  }
}

}  // namespace syncer
