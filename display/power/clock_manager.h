// The possible video clocks of this display, from which the power manager configures the clock
#pragma once
#include <vector>

#include "display/power/video_clock.h"
#include "kit/services/service.h"

class DisplayClockManager : public ZLKService {
  KIT_CLASS(DisplayClockManager, ZLKService);

 public:
  constexpr DisplayClockManager() = default;

  bool start(ZLKService* provider) override;
  const PllSetting* getPLLTable(u32* count) const;

 private:
  std::vector<VideoClockEntry> table_;
};
