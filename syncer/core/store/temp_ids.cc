/*
 * Finds and replaces temporary ids in a record through protobuf reflection, so it needs no
 * knowledge of the message class. Places lists the texts and nested records that are set; both
 * public functions walk that list and call themselves for each nested record. NamedTempIds only
 * reads and gathers ids into a set, while ReplaceNamedId overwrites matching texts in place.
 */
#include "syncer/core/store/temp_ids.h"

#include <google/protobuf/message.h>

#include <vector>

#include "syncer/core/base/id.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// One value of a field; a field that isn't repeated has the index -1.
struct Place {
  const FieldDescriptor* field;
  int index;

  bool holds_record() const { return field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE; }
};

// Where the record holds a text or another record.
std::vector<Place> Places(const Object& record) {
  std::vector<const FieldDescriptor*> fields;
  // ListFields gives only fields that are set, so asking for a mutable nested record later never
  // creates an empty one.
  record.GetReflection()->ListFields(record, &fields);
  std::vector<Place> places;
  for (const FieldDescriptor* const field : fields) {
    const bool is_text = field->type() == FieldDescriptor::TYPE_STRING;
    // Bytes, numbers and enums have no message type and are passed over. The text field temp_id is
    // skipped at each depth, so ReplaceNamedId leaves it as it was.
    if (is_text ? field->name() == "temp_id" : field->message_type() == nullptr) continue;
    if (!field->is_repeated()) {
      places.push_back({field, -1});
      continue;
    }
    const int size = record.GetReflection()->FieldSize(record, field);
    // A list of two texts gives two places, with the indexes 0 and 1.
    for (int i = 0; i < size; ++i) places.push_back({field, i});
  }
  return places;
}

std::string Text(const Object& record, const Place& place) {
  return place.index < 0
             ? record.GetReflection()->GetString(record, place.field)
             : record.GetReflection()->GetRepeatedString(record, place.field, place.index);
}

}  // namespace

std::set<std::string> NamedTempIds(const Object& record) {
  const google::protobuf::Reflection* const reflection = record.GetReflection();
  std::set<std::string> ids;
  for (const Place& place : Places(record)) {
    if (place.holds_record()) {
      ids.merge(NamedTempIds(
          place.index < 0 ? reflection->GetMessage(record, place.field)
                          : reflection->GetRepeatedMessage(record, place.field, place.index)));
    } else if (std::string text = Text(record, place); ID::IsTempId(text)) {
      ids.insert(std::move(text));
    }
  }
  return ids;
}

bool ReplaceNamedId(const std::string& temp_id, const std::string& real_id, Object* record) {
  const google::protobuf::Reflection* const reflection = record->GetReflection();
  bool named = false;
  for (const Place& place : Places(*record)) {
    if (place.holds_record()) {
      // The |= makes the call even when named is already true, so later nested records are
      // replaced too.
      named |= ReplaceNamedId(
          temp_id, real_id,
          place.index < 0 ? reflection->MutableMessage(record, place.field)
                          : reflection->MutableRepeatedMessage(record, place.field, place.index));
    } else if (Text(*record, place) == temp_id) {
      named = true;
      if (place.index < 0) {
        reflection->SetString(record, place.field, real_id);
      } else {
        reflection->SetRepeatedString(record, place.field, place.index, real_id);
      }
    }
  }
  return named;
}

}  // namespace syncer
