// "systick": a clock that several share and that may follow a sensor, so that the core wakes once for all of them.
#pragma once
#include "hub/framework/services/service.h"

enum SystickPauseReason : u32 { kSensorsSuspended = 0 };

class SystickService final : public HMXService {
 public:
  void pause(bool run, SystickPauseReason reason);

 private:
  u32 paused_ = 0;  // one bit for each reason
};

SystickService& HMX_systick_service();  // without it the image stops
