// The video clocks that this display can use. The power manager selects one of them.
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
