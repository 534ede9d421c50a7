// image: dispfw/devices.cpp dispfw/endpoints.cpp dispfw/patches.cpp TABLES _zlk_sys_objt _zlk_sys_drv APPLICATION display kit
// The display image with a backlight that needs 100 ms for each command. Its brightness level is in nits.
#include "display/brightness/brightness_util.h"
#include "display/panel/pause.h"
#include "kit/log.h"
#include "kit/services/driver.h"

namespace {
class SlowLight final : public BrightnessUtil {
 public:
  constexpr SlowLight() = default;

  bool start(ZLKService* provider) override { return registerService(), BrightnessUtil::start(provider); }
  u32 nitsToDBV(float nits) override { return pause_milliseconds(100), static_cast<u32>(nits); }
  IoStatus set_nits(float nits) override { return log_value("nits", static_cast<u32>(nits)); }
  IoStatus set_panel_current(u32 setting) override { return log_value("current", setting); }

 private:
  static IoStatus log_value(const char* what, u32 value) {
    pause_milliseconds(100);
    zlk_log(kLogErrors, "slow light: %s %u", what, value);
    return IoStatus::ok;
  }
};
constinit SlowLight light;

// Returns twice the score of the normal driver, so that this driver is selected.
u32 match(ZLKService& provider, const ZLKDriverRecord& record) { return 2 * _driver_match(provider, record); }
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord slow_light_driver = {.id = ServiceId{100},
                                     .category = "brightness-service",
                                     .match = match,
                                     .start = _driver_start,
                                     .service = &light,
                                     .provider = ServiceId::platform_expert};
