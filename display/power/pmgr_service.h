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
  IoStatus pmgrResetDevice(u32 number);  // `number` is one of the display's own numbers, from 0
  // Returns the actual frequency in `frequency`. With `dry_run`, only calculates it.
  IoStatus pmgrConfigVideoClock(u16 pipe, u32* frequency, const u32* dry_run = nullptr);

 private:
  IoStatus pmgrInit();
  IoStatus initialize_platform();
  IoStatus reset(u32 device);

  u32 boot_stage_ = 0;
  VideoClockEntry video_clock_{};  // the configuration that was set last
};
