#include "display/power/pmgr_service.h"

#include "display/platform/boot_args.h"
#include "display/platform/patches.h"
#include "kernel/assert.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/host/syslog.h"
#include "kit/log.h"
#include "kit/services/driver.h"

bool PMGRService::start(ZLKService* provider) {
  setWorkloop(ZLKWorkloop::create("kessapmgr"));
  if (pmgrInit() != IoStatus::ok || initialize_platform() != IoStatus::ok) return false;
  registerService();
  zlk_log(kLogInfo, "PMGRService Started");
  return ZLKService::start(provider);
}

IoStatus PMGRService::pmgrInit() {
  zlk_log(kLogInfo, "%s", __func__);
  if (const u32 level = boot_arg("ksqpmgr-loglvl", 0)) {
    ksqpmgr_log_level = level;
    zlk_log(kLogInfo, "%s ksqpmgr-loglvl = %x", __func__, level);
  }
  boot_stage_ = display_patch_boot_stage.read();
  zlk_log(kLogInfo, "%s IgnixStage = %x", __func__, boot_stage_);
  return IoStatus::ok;
}

IoStatus PMGRService::initialize_platform() {
  if (_ksq_pmgr_platform_init() != KSQ_ST_OK) {
    zlk_log(kLogErrors, "PMGR platform init failed");
    return IoStatus::error;
  }
  repeat_interrupted_resets();
  return IoStatus::ok;
}

// If only this image has restarted, its previous run may have left a device in reset. An access to the device's
// registers would then stop the core.
void PMGRService::repeat_interrupted_resets() {
  for (const PowerDevice* device = KSQ_dev_pmgr.devices; device->id; ++device) {
    u32 is_in_reset = 0;
    KSQ_require(KSQ_dev_pmgr.get<&PowerDevice::power_state, 31>(device->id, &is_in_reset));
    if (is_in_reset) KSQ_require(_ksq_pmgr_reset_device(device->id));
  }
}

// Switches a device. Checks its number first, since the number comes from the properties of a service, which the host
// can change.
IoStatus PMGRService::pmgrSetPowerState(u32 device, u32 mode) {
  zlk_log(kLogServiceTree, "%s devID = 0x%X, devMode = 0x%X", __func__, device, mode);
  return getWorkloop()->runAction([&] {
    if (!_ksq_pmgr_find_node(device)) return IoStatus::no_device;
    if (mode == kPowerGated || mode == kPowerOn) KSQPMGR_enable_device(device);
    if (mode == kPowerOff) KSQPMGR_disable_device(device);
    return IoStatus::ok;
  });
}

IoStatus PMGRService::pmgrGetPowerState(u32 device, u32* mode) {
  zlk_log(kLogServiceTree, "%s devID = 0x%X", __func__, device);
  return getWorkloop()->runAction([&] {
    if (!_ksq_pmgr_find_node(device)) return IoStatus::no_device;
    *mode = KSQPMGR_get_powerstate(device);
    return IoStatus::ok;
  });
}

IoStatus PMGRService::pmgrResetDevice(u32 number) {
  constexpr u32 kFirst = 73, kEnd = 125;
  if (number >= kEnd - kFirst) return IoStatus::no_device;
  return getWorkloop()->runAction([&] { return reset(number + kFirst); });
}

// Resets a device. Fails if the device is not on.
IoStatus PMGRService::reset(u32 device) {
  constexpr PowerRegister kState = &PowerDevice::power_state;
  PowerDevice known;
  if (_ksq_pmgr_find_device(device, &known) != KSQ_ST_OK) return IoStatus::no_device;
  u32 target = 0, bit28 = 0;
  KSQ_require(KSQ_dev_pmgr.get<kState, 0, 3>(device, &target));
  if (target != kPowerOn) return IoStatus::error;
  KSQ_require(KSQ_dev_pmgr.get<kState, 28>(device, &bit28));
  if (bit28) KSQ_require(_ksq_pmgr_set_ps_bit28(device, false));
  KSQ_require(KSQ_dev_pmgr.set_power_request(device, true));
  const KSQ_status status = _ksq_pmgr_reset_device(device);
  KSQ_require(KSQ_dev_pmgr.set<kState, 10>(device, 0));
  if (bit28) KSQ_require(_ksq_pmgr_set_ps_bit28(device, true));
  if (status == KSQ_ST_OK) return IoStatus::ok;
  zlk_log(kLogErrors, "reset_device deviceId=%d failed (ksqstatus=%d)", device, static_cast<int>(status));
  return IoStatus::error;
}

IoStatus PMGRService::pmgrConfigVideoClock(u16 pipe, u32* frequency, const u32* dry_run) {
  return getWorkloop()->runAction([&] {
    VideoClockEntry& clock = video_clock_;
    const IoStatus status = choose_video_clock(display_video_clocks, pipe, *frequency, &clock);
    if (status != IoStatus::ok) return status;
    *frequency = clock.frequency;
    if ((dry_run && *dry_run) || !clock.frequency) return IoStatus::ok;
    // This firmware can't program the PLL, so a clock that needs it can't be set.
    if (clock.flags & VideoClockEntry::kAllowComputedPll)
      KSQ_abort("%s: PLL config failed", "KSQPMGR_config_video_clock");
    if (ksqpmgr_log_level >= 3)
      ignore(KSQ_syslog(3, "pmgr", 0, "%s: disp_index= %d,  configPll= %d, srcSel= %d, divider= %d",
                        "KSQPMGR_config_video_clock", pipe, 0, clock.source, clock.divider));
    return IoStatus::ok;
  });
}

namespace {
constinit PMGRService service;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord pmgr_driver =
    make_static_driver(service, ServiceId::power_manager, "pmgr-service", ServiceId::platform_expert);
