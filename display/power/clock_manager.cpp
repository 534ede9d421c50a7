#include "display/power/clock_manager.h"

#include "display/expert/platform_expert.h"
#include "display/power/clock_data.h"
#include "kit/log.h"
#include "kit/services/driver.h"

const PllSetting* DisplayClockManager::getPLLTable(u32* count) const {
  *count = static_cast<u32>(pll_presets.size());
  return pll_presets.data();
}

bool DisplayClockManager::start(ZLKService* provider) {
  ZLKService::start(provider);
  const PYXExpert& expert = *PYXExpert::instance();
  const auto target = expert.getDisplayTimingForTag(expert.timing_tag());
  ZLK_ASSERT(target, "target", "Timing tag not found");
  table_ = read_video_clocks(*target, static_cast<u16>(expert.role().pipe));
  display_video_clocks = {table_, pll_presets};
  return true;
}

namespace {
constinit DisplayClockManager manager;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord clock_manager_driver = make_static_driver(
    manager, ServiceId::display_clock_manager, "display-clock-manager", ServiceId::platform_expert);
