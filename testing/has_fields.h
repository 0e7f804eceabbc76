#ifndef TESTING_HAS_FIELDS_H_
#define TESTING_HAS_FIELDS_H_

#include <gmock/gmock.h>

#include <algorithm>
#include <string>
#include <type_traits>
#include <vector>

#include "testing/from_text.h"

namespace syncer::testing {

// Matches a message whose fields, as far as the text names them, are as a whole what it says:
// HasFields("title: 'Plans' dirty: [6]").
MATCHER_P(HasFields, text, "has " + std::string(text)) {
  using Fields = std::vector<const google::protobuf::FieldDescriptor*>;
  const auto expected = FromText<std::remove_cvref_t<decltype(arg)>>(text);
  auto named = arg;
  Fields wanted;
  Fields present;
  expected.GetReflection()->ListFields(expected, &wanted);
  expected.GetReflection()->ListFields(named, &present);
  for (const auto* field : present) {
    if (std::ranges::count(wanted, field) == 0) named.GetReflection()->ClearField(&named, field);
  }
  *result_listener << "has " << named.ShortDebugString();
  return named.ShortDebugString() == expected.ShortDebugString();
}

}  // namespace syncer::testing

#endif  // TESTING_HAS_FIELDS_H_
