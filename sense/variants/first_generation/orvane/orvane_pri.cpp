#include "sense/variants/first_generation/orvane/orvane_pri.h"

#include "kernel/crash.h"
#include "kernel/threads/thread.h"
#include "sense/optical/front_end.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/devices.h"
#include "sense/platform/startup.h"
#include "sense/platform/watchdog.h"

constinit OrvaneFrontEnd orvane_pri(sequencer, always_on_pins);

namespace {
void orvane_pri_thread_main(void*) {
  for (;;) orvane_pri.handle_next_event();
}

void orvane_pri_wdg_expired(u32) { orvane_pri.on_watchdog_timeout(); }

bool start() {
  constexpr wdg_config kWatchdog{.limit = 20, .expired = orvane_pri_wdg_expired, .name = "orv_pri"};
  // If only this image has restarted, the chip is still measuring. It stays off until the host starts the device.
  ignore(orvane_pri.set_power(false));
  if (!sequencer.table || !orvane_pri.start(wdg_register(&kWatchdog))) return false;
  if (!KSQ_thread_create("bc_optical", orvane_pri_thread_main, nullptr, nullptr, 6144, 5))
    KSQ_abort("[OrvanePri] Thread creation failed");
  return true;
}
}  // namespace

REGISTER_START(front_end, start);

CommStatus orvane_pri_request_start() { return orvane_pri.request_start(); }
CommStatus orvane_pri_request_stop() { return orvane_pri.request_stop(); }
void orvane_pri_reset() { orvane_pri.restart(); }

void orvane_pri_defaults_load() { orvane_pri.registers.load_defaults(); }
CommStatus orvane_pri_apply() { return orvane_pri.apply_settings(); }
CommStatus orvane_pri_reg_read(u16* out, u32 page, u32 start, u32 count) {
  return orvane_pri.read_registers(page, start, {out, count});
}
CommStatus orvane_pri_power_set(u32 on) { return orvane_pri.set_power(on); }

CommStatus orvane_pri_lockout_release(u32 mode) { return orvane_pri.saturation.release_lockout(mode); }
void orvane_pri_lockout_mode_set(u32 mode) { orvane_pri.saturation.set_lockout_mode(mode); }

// Implements the interface in sense/optical/front_end.h.

void front_end_switch_on() { orvane_pri.switch_on(); }
void front_end_wake() { orvane_pri.wake(); }
FrontEndState front_end_state() {
  if (orvane_pri.state() == OrvaneFrontEnd::kOff)
    return orvane_pri.is_unresponsive() ? FrontEndState::unresponsive : FrontEndState::off;
  return orvane_pri.state() == OrvaneFrontEnd::kIdle ? FrontEndState::idle : FrontEndState::busy;
}
bool front_end_accepts_mode(u32) { return true; }  // a mode that cannot be applied yet is applied later
bool front_end_is_in_direct_mode() { return orvane_pri.is_direct; }

CommStatus front_end_set_acquisition_mode(u8 mode) {
  const auto lockout =
      mode == kIgnoreSaturation ? OrvaneSaturation::kLedsStayOn : OrvaneSaturation::kLedsMayBeSwitchedOff;
  if (mode >= kNoAcquisitionMode || !orvane_pri_lockout_release(lockout)) return CommStatus::failed;
  orvane_pri.saturation.trips = mode == kLedsOffIfSaturated;
  return CommStatus::ok;
}
u8 front_end_acquisition_mode() {
  if (orvane_pri.saturation.mode() != OrvaneSaturation::kLedsMayBeSwitchedOff) return kIgnoreSaturation;
  return orvane_pri.saturation.trips ? kLedsOffIfSaturated : kReportSaturation;
}
void front_end_allow_leds(bool on) { orvane_pri.saturation.is_allowed = on; }
