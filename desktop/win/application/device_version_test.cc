/*
 * Checks the two environment readers against tables of variables, and the record against the
 * instance that exists before the tests run. Each case sets its variables through scoped objects,
 * which put the old values back before the next case begins.
 */
#include "desktop/win/application/device_version.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "api.pb.h"
#include "platform/base64.h"

namespace {

// Sets an environment variable for as long as it lives.
class ScopedVariable {
 public:
  ScopedVariable(const char* name, const char* value) : name_(name) {
    // Copied, as setenv may overwrite or move the text that getenv pointed to. An empty optional
    // means that the variable was not set, which the destructor restores as such.
    if (const char* old = std::getenv(name)) old_ = old;
    if (value != nullptr) {
      setenv(name, value, 1);
    } else {
      unsetenv(name);
    }
  }
  ~ScopedVariable() {
    if (old_) {
      setenv(name_, old_->c_str(), 1);
    } else {
      unsetenv(name_);
    }
  }

 private:
  const char* const name_;
  std::optional<std::string> old_;
};

TEST(DeviceVersionTest, Locale) {
  const struct {
    const char* all;
    const char* messages;
    const char* lang;
    const char* locale;
  } kCases[] = {
      {nullptr, nullptr, nullptr, "en"},    {"", "", "de_DE.UTF-8", "de"},
      {"C", "fr_FR", "de_DE", "en"},        {nullptr, "fr", "de_DE", "fr"},
      {nullptr, nullptr, "POSIX", "en"},    {"C.UTF-8", nullptr, nullptr, "en"},
      {"sr@latin", nullptr, nullptr, "sr"},
  };
  // A null in the table unsets the variable and "" sets it to nothing; GetLocale passes over both.
  for (const auto& test : kCases) {
    const ScopedVariable all("LC_ALL", test.all);
    const ScopedVariable messages("LC_MESSAGES", test.messages);
    const ScopedVariable lang("LANG", test.lang);
    EXPECT_EQ(syncer::GetLocale(), test.locale);
  }
}

TEST(DeviceVersionTest, UtcOffset) {
  // In TZ the sign is that of the way back to UTC: "XXX-05:45" lies east, so 5 * 60 + 45 = 345.
  // The last zone has odd seconds, which are cut off.
  const std::pair<const char*, int> kCases[] = {
      {"UTC0", 0}, {"XXX-05:45", 345}, {"XXX+09:30", -570}, {"XXX+03:30:59", -210}};
  for (const auto& [zone, offset] : kCases) {
    const ScopedVariable tz("TZ", zone);
    EXPECT_EQ(syncer::GetUtcOffset(), offset) << zone;
  }
}

TEST(DeviceVersionTest, ReplacesTheRecord) {
  proto::api::DeviceVersion record;
  // Neither this field nor the hardware is in the template, so both must be gone after the call.
  record.set_running_in_background(true);
  record.set_device_hardware("old");
  DeviceVersion::Instance()->GetDeviceVersion(&record);
  EXPECT_FALSE(record.has_running_in_background());
  EXPECT_FALSE(record.has_device_hardware());  // the tests' main names none
  EXPECT_EQ(record.device_type(), proto::http::Device::WINDOWS);
  EXPECT_TRUE(record.has_version());
  EXPECT_TRUE(record.has_utc_offset());
  EXPECT_TRUE(record.has_locale());
  EXPECT_EQ(DeviceVersion::Instance()->GetDeviceVersion(),
            platform::Base64Encode(record.SerializePartialAsString()));
}

TEST(DeviceVersionDeathTest, OnlyOnce) {
  // Dies in a child process, at the check that precedes the assignment, so the instance that the
  // other tests use is untouched.
  EXPECT_DEATH(DeviceVersion::Init("2", 2, "2", ""), "CHECK failed: !DeviceVersion::sInstance");
}

}  // namespace
