#include "sense/variants/second_generation/bexite/supply.h"

#include "kernel/drivers/peripherals/dev_pins.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/devices.h"
#include "sense/platform/timebase.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/registers.h"

BexiteSupply bexite_supply;
void (*bexite_pri_event_hook)(u8 state);

namespace {
constexpr u32 kResetPin = 44, kSecondResetPin = 52, kLedPin = 45, kSupplyPin = 103, kStrobePin = 102,
              kLightMonitorPin = 53;

SaturationHistory history;
bool is_cut, stays_reported;
u64 cut_at;  // in microseconds
u8 reported_state;

CommStatus result(KSQ_status status) { return ok_if(status == KSQ_ST_OK); }
}  // namespace

CommStatus bexite_pri_reset_line_set(u32 selector, u32 level) {
  return result(always_on_pins.set_level(selector == 1 ? kSecondResetPin : kResetPin, level));
}
CommStatus bexite_pri_line45_set(u32 level) {
  const CommStatus done = result(always_on_pins.set_level(kLedPin, level));
  if (!level && done == CommStatus::ok) history.clear_frames();
  return done;
}
CommStatus bexite_pri_line103_set(u32 level) { return result(always_on_pins.set_level(kSupplyPin, level)); }
CommStatus bexite_pri_line103_get(u8* level) { return result(always_on_pins.get_level(kSupplyPin, level)); }
CommStatus bexite_pri_strobe_set(u32 level) {
  return result(always_on_pins.configure(kStrobePin, KSQ_PIN_OUTPUT, nullptr)) |
         result(always_on_pins.set_level(kStrobePin, level));
}

CommStatus bexite_pri_line53_set(u32 mode) {
  constexpr u32 kOutputHigh = KSQ_PIN_OUTPUT | 1 << 8;
  bexite_supply.is_monitored = mode == kMonitorsLight;
  if (mode == kRestoresSupply) {
    is_cut = false;
    // Restores the LEDs' pin, but only if the pin of their external supply is already high. Otherwise,
    // bexite_pri_pending_service() drives both pins high when LEDs need the supply.
    u8 has_supply = 0;
    ignore(bexite_pri_line103_get(&has_supply));
    if (has_supply && bexite_regs.get(kBexiteRunBit) && bexite_pri_ext_needed())
      ignore(bexite_pri_line45_set(1));
  }
  return result(always_on_pins.configure(
      kLightMonitorPin, bexite_supply.is_monitored ? u32{KSQ_PIN_INPUT} : kOutputHigh, nullptr));
}

void bexite_pri_pending_service() {
  if (bexite_supply.is_overridden) return;
  const bool is_wanted =
      bexite_supply.is_allowed && bexite_regs.get(kBexiteRunBit) && bexite_pri_ext_needed();
  u8 is_on = 0;
  if (!bexite_pri_line103_get(&is_on) || bool(is_on) == is_wanted) return;
  ignore(bexite_pri_line103_set(is_wanted));
  if (!is_wanted || !is_cut) ignore(bexite_pri_line45_set(is_wanted));
}

CommStatus bexite_pri_kick(u32 mode) {
  if (bexite_supply.is_kick_blocked) return CommStatus::failed;
  if (is_cut) {
    bexite_count_error(kSupplyRestorations);
    bexite_count_error(kSupplyCutDurationCounters + optical_off_time_bucket(microseconds_now() - cut_at));
  }
  return bexite_pri_line53_set(mode);
}

void bexite_pri_burst_clear() { history.clear(); }
u32 bexite_saturated_frame_count() { return history.total(); }

namespace {
void bexite_pri_burst_step(bool is_saturated) {
  u8 is_lit = 1;
  ignore(always_on_pins.get_level(kLedPin, &is_lit));
  if (!is_lit) return;
  const bool is_too_much =
      history.add(is_saturated, bexite_regs.get(kBexiteMeasurementPeriod[0]), bexite_supply.limits);
  bexite_pri_error_report(is_saturated);
  if (!is_too_much) return;
  is_cut = stays_reported = true;
  bexite_count_error(kSupplyCuts);
  cut_at = microseconds_now();
  ignore(bexite_pri_line45_set(0));
}
}  // namespace

void bexite_pri_handle_saturation(bool is_saturated, bool is_measuring) {
  if (bexite_supply.is_monitored) {
    if (!bexite_supply.is_cut_when_saturated) {
      bexite_pri_error_report(is_saturated);
      return;
    }
    if (is_measuring) bexite_pri_burst_step(is_saturated);
    return;
  }
  if (bexite_pri_ext_needed()) {
    stays_reported = false;
    bexite_pri_error_report(0);
  }
  history.clear();
}

// Once the supply was cut, the reported state is cleared only when the supply returns.
void bexite_pri_error_report(u8 state) {
  if (state == reported_state || (stays_reported && !state)) return;
  reported_state = state;
  bexite_pri_error_report_now();
}
void bexite_pri_error_report_now() {
  if (bexite_pri_event_hook) bexite_pri_event_hook(reported_state);
}

CommStatus bexite_pri_set_run_state(u8 mode) {
  const CommStatus result = bexite_pri_kick(mode == kIgnoreSaturation ? kRestoresSupply : kMonitorsLight);
  bexite_supply.is_cut_when_saturated = mode == kLedsOffIfSaturated;
  if (mode != kLedsOffIfSaturated) history.clear();
  return mode < kNoAcquisitionMode ? result : CommStatus::failed;
}

CommStatus front_end_set_acquisition_mode(u8 mode) { return bexite_pri_set_run_state(mode); }
u8 front_end_acquisition_mode() {
  if (!bexite_supply.is_monitored) return kIgnoreSaturation;
  return bexite_supply.is_cut_when_saturated ? kLedsOffIfSaturated : kReportSaturation;
}

void front_end_allow_leds(bool on) {
  bexite_supply.is_allowed = on;
  bexite_pri_error_report(!on);
}
