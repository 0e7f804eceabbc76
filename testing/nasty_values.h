#ifndef TESTING_NASTY_VALUES_H_
#define TESTING_NASTY_VALUES_H_

#include <google/protobuf/message.h>

#include <map>
#include <random>
#include <string>
#include <vector>

#include "id.pb.h"

namespace syncer::testing {

// Fills any message with values that are likely to do harm. Ids come from a small pool, so that
// they meet: a record comes to be its own parent, or of two kinds at once. Most are of the kind
// that their field's name asks for, or every request would be refused at its first step.
class NastyValues {
 public:
  explicit NastyValues(unsigned seed);

  // Takes an id into the pool, in the place of an older one of its kind where there are enough.
  void Learn(const std::string& id);

  void Fill(google::protobuf::Message* message) { Fill(message, 0); }

  // Below count.
  size_t Draw(size_t count) { return random_() % count; }
  template <typename Values>
  const auto& Pick(const Values& values) {
    return values[Draw(std::size(values))];
  }

 private:
  void Fill(google::protobuf::Message* message, int depth);
  void SetOrAdd(google::protobuf::Message* message, const google::protobuf::FieldDescriptor* field,
                int depth);

  std::string Text(const google::protobuf::FieldDescriptor& field);
  std::string Id(proto::id::Type type);
  std::string AnyId();
  int64_t Number();

  std::mt19937 random_;
  std::map<proto::id::Type, std::vector<std::string>> ids_;
  std::vector<proto::id::Type> types_;
};

// PbLite as no sound writer makes it: with broken UTF-8 and unknown enum numbers.
std::string UncheckedPbLite(const google::protobuf::Message& message);

}  // namespace syncer::testing

#endif  // TESTING_NASTY_VALUES_H_
