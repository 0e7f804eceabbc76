#ifndef TESTING_FROM_TEXT_H_
#define TESTING_FROM_TEXT_H_

#include <google/protobuf/text_format.h>

#include <string>

#include "syncer/core/base/log.h"

namespace syncer::testing {

// A message as protobuf's text format writes it.
template <typename Message>
Message FromText(const std::string& text) {
  Message message;
  google::protobuf::TextFormat::Parser parser;
  parser.AllowPartialMessage(true);
  CHECK(parser.ParseFromString(text, &message));
  return message;
}

}  // namespace syncer::testing

#endif  // TESTING_FROM_TEXT_H_
