#include "syncer/app/handlers/people/element_preferences.h"

#include <set>
#include <string>

#include "syncer/app/handlers/common/find_or_add.h"

namespace syncer {

using proto::elements::DirtyElementPreference;
using proto::elements::ElementPreferences;

void MergeElementPreferences(const ElementPreferences& update,
                             google::protobuf::RepeatedPtrField<ElementPreferences>* all,
                             google::protobuf::RepeatedPtrField<DirtyElementPreference>* dirty) {
  ElementPreferences* const element = FindOrAdd(all, [&](const ElementPreferences& entry) {
    return entry.element_config_id() == update.element_config_id();
  });
  element->set_element_config_id(update.element_config_id());
  const auto old_prefs = element->prefs();
  element->clear_prefs();

  DirtyElementPreference* const changed = dirty->Add();
  changed->set_element_config_id(update.element_config_id());
  std::set<std::string> keys;
  for (const auto& pref : update.prefs()) {
    if (!pref.value().empty()) *element->add_prefs() = pref;
    keys.insert(pref.key());
    changed->add_keys(pref.key());
  }
  for (const auto& pref : old_prefs) {
    if (!keys.contains(pref.key())) *element->add_prefs() = pref;
  }
}

}  // namespace syncer
