/*
 * Keeps the fixed part of the client's record as a template that Init builds, and completes a copy
 * of it at each request for the record. The offset and the language are read anew from the
 * environment each time, so a change of zone shows in the next record. The instance is not
 * deleted, so a pointer from Instance stays good until the process ends.
 */
#include "desktop/win/application/device_version.h"

#include <cstdlib>
#include <ctime>

#include "api.pb.h"
#include "platform/base64.h"
#include "syncer/core/base/log.h"

std::atomic<DeviceVersion*> DeviceVersion::sInstance{nullptr};

void DeviceVersion::Init(const std::string& version, int build, const std::string& system_version,
                         const std::string& make_and_model) {
  CHECK(!DeviceVersion::sInstance);
  auto record = std::make_unique<proto::api::DeviceVersion>();
  record->set_device_type(proto::http::Device::WINDOWS);
  record->set_version(version);
  record->set_build_autoincrement(build);
  record->set_system_version(system_version);
  // An empty model leaves the field unset, which a reader can tell from an empty text.
  if (!make_and_model.empty()) record->set_device_hardware(make_and_model);
  sInstance = new DeviceVersion(std::move(record));
}

DeviceVersion* DeviceVersion::Instance() { return sInstance; }

DeviceVersion::DeviceVersion(std::unique_ptr<const proto::api::DeviceVersion> device_template)
    : device_template_(std::move(device_template)) {}

void DeviceVersion::GetDeviceVersion(proto::api::DeviceVersion* device_version) const {
  CHECK(device_version);
  // CopyFrom clears the target first, so the two fields that vary have to be set after it.
  device_version->CopyFrom(*device_template_);
  device_version->set_utc_offset(syncer::GetUtcOffset());
  device_version->set_locale(syncer::GetLocale());
}

std::string DeviceVersion::GetDeviceVersion() const {
  proto::api::DeviceVersion record;
  GetDeviceVersion(&record);
  return platform::Base64Encode(record.SerializePartialAsString());
}

namespace syncer {

int GetUtcOffset() {
  tzset();  // localtime_r need not look at the zone itself
  const time_t now = time(nullptr);
  tm local = {};
  localtime_r(&now, &local);
  // Seconds, positive east of UTC. The division cuts towards zero: -12659 seconds give -210
  // minutes.
  return static_cast<int>(local.tm_gmtoff / 60);
}

std::string GetLocale() {
  // The first variable that is set and not empty decides, even if it only says "C": LC_ALL=C beats
  // LANG=de_DE and gives "en".
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* const value = std::getenv(variable);
    if (value == nullptr || *value == '\0') continue;
    // Such as "de_DE.UTF-8", "de", "C.UTF-8" or "POSIX".
    const std::string locale = value;
    const std::string language = locale.substr(0, locale.find_first_of("_-.@"));
    return language == "C" || language == "POSIX" ? "en" : language;
  }
  return "en";
}

}  // namespace syncer
