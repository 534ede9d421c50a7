// Power, resets and the video clock of the display's hardware, for the services that use it. Every call runs on the
// service's own workloop, and its caller waits.
#pragma once
#include "display/power/power_domains.h"
#include "display/power/video_clock.h"
#include "kit/services/service.h"

class PMGRService : public ZLKService {
  KIT_CLASS(PMGRService, ZLKService);

 public:
  constexpr PMGRService() = default;

  bool start(ZLKService* provider) override;

  IoStatus pmgrSetPowerState(u32 device, u32 mode);  // PowerMode
  IoStatus pmgrGetPowerState(u32 device, u32* mode);
  IoStatus pmgrResetDevice(u32 number);  // of the display's own numbers, from 0
  // The frequency becomes the one that the clock has then. A dry run only looks for it.
  IoStatus pmgrConfigVideoClock(u16 pipe, u32* frequency, const u32* dry_run = nullptr);

 private:
  IoStatus pmgrInit();
  IoStatus initialize_platform();
  IoStatus reset(u32 device);

  u32 boot_stage_ = 0;
  VideoClockEntry video_clock_{};  // as it was configured last
};
