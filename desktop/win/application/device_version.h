#ifndef DESKTOP_WIN_APPLICATION_DEVICE_VERSION_H_
#define DESKTOP_WIN_APPLICATION_DEVICE_VERSION_H_

#include <atomic>
#include <memory>
#include <string>

namespace proto::api {
class DeviceVersion;
}

// What every request tells the service about this client. There is one for the process, made by
// the host before its first request, and it never changes.
class DeviceVersion {
 public:
  // Tells the client's version, and what it runs on. Once, before other threads use a bridge.
  static void Init(const std::string& version, int build, const std::string& system_version,
                   const std::string& make_and_model);

  // Null before Init. Any thread, as all below.
  static DeviceVersion* Instance();

  // Replaces all that the record held; the language and the offset from UTC are today's.
  void GetDeviceVersion(proto::api::DeviceVersion* device_version) const;

  // The same record, serialised, in base64.
  std::string GetDeviceVersion() const;

 private:
  explicit DeviceVersion(std::unique_ptr<const proto::api::DeviceVersion> device_template);

  static std::atomic<DeviceVersion*> sInstance;

  const std::unique_ptr<const proto::api::DeviceVersion> device_template_;
};

// The engine's own.
namespace syncer {

// The local time's offset from UTC now, in minutes.
int GetUtcOffset();

// The user's language: its two-letter ISO 639-1 code.
std::string GetLocale();

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_DEVICE_VERSION_H_
