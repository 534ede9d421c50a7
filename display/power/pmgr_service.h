// Controls the power, the resets and the video clock of the display's hardware. Each call runs on the workloop of this
// service, and the caller waits for it.
#pragma once
#include "display/power/power_domains.h"
#include "display/power/video_clock.h"
#include "kit/services/service.h"

class PMGRService : public ZLKService {
  KIT_CLASS(PMGRService, ZLKService);

 public:
  constexpr PMGRService() = default;

  bool start(ZLKService* provider) override;

  IoStatus pmgrSetPowerState(u32 device, u32 mode);  // `mode` is a PowerMode
  IoStatus pmgrGetPowerState(u32 device, u32* mode);
  IoStatus pmgrResetDevice(u32 number);  // `number` is an index among the display's own devices
  // Sets the video clock of a pipe. `frequency` contains the wanted frequency and receives the actual one. If `dry_run`
  // points to a value other than 0, the clock is not changed.
  IoStatus pmgrConfigVideoClock(u16 pipe, u32* frequency, const u32* dry_run = nullptr);

 private:
  IoStatus pmgrInit();
  IoStatus initialize_platform();
  static void repeat_interrupted_resets();
  IoStatus reset(u32 device);

  u32 boot_stage_ = 0;
  VideoClockEntry video_clock_{};  // the clock configuration that was set last
};
