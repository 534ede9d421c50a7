// Measures the panel's supply voltage VSH in several phases, which the host requests, and adjusts the voltage according
// to the result.
#include <algorithm>
#include <cmath>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/platform/gxv_boot_args.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/host_services.h"
#include "display/vsh/processor.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
u32 to_fixed_point(float value) {
  return std::isnan(value) ? 0 : static_cast<u32>(static_cast<s64>(value * 65536));
}

GXVStatus host_query_D003() {
  if (!link_calls_allowed) return GXV_NOT_READY;
  return host_error_to_gxv_status(call_host(driver_calls::prepare_vsh_measurement).code);
}

// Asks the host for the average supply voltage of the panel between two times. Either time may be unknown.
GXVStatus host_query_D004(std::optional<u64> begin, std::optional<u64> end, u32* average) {
  if (!link_calls_allowed) return GXV_NOT_READY;
  return host_error_to_gxv_status(call_host(driver_calls::measure_vsh, begin.value_or(0), end.value_or(0),
                                            !begin, !end, Out<u32>{average})
                                      .code);
}
}  // namespace

// --- Disturbances -----------------------------------------------------------------------------------------------------

void VSHProcessor::temperature_changed() {
  constexpr float kMaxChange = 1;
  float sum = 0;
  for (const s32 each : compensator_->clamped_temperatures()) sum += static_cast<float>(each);
  const float now = sum / 4 / 65536, before = std::exchange(temperature_, now);
  if (!is_measuring()) return;
  if (std::abs(now - before) > kMaxChange) {
    log_error(
        "%s: Temperature should be kept within +/- 1 C during VSH calib. Old temp = 0x%x C, New change "
        "notification to 0x%x C. Aborting cycle.\n",
        __func__, to_fixed_point(before), to_fixed_point(now));
    temperature_ = before;
    is_undisturbed_ = false;
    return;
  }
  if (temperatures_ == 0) {
    temperature_sum_ = before;
    temperatures_ = 1;
  }
  temperature_sum_ += now;
  ++temperatures_;
}

void VSHProcessor::on_brightness_change(u32 nits) {
  if (is_measuring()) {
    log_error(
        "%s: Brightness should be kept fixed during VSH calib. Old brightness = 0x%x nits, New change "
        "notification to 0x%x nits. Aborting cycle.\n",
        __func__, to_fixed_point(brightness_), nits);
    is_undisturbed_ = false;
  }
  brightness_ = static_cast<float>(nits >> 16);
}

void VSHProcessor::set_average_picture_level(float level) {
  if (!std::isnan(level)) {
    level_ = level;
    return;
  }
  if (phase_ == kMeasure)
    log_error("VSH ERROR: Swap after CalibStart - Received PostPipeAPL notif - 0x%x (FixedPoint 16.16)\n",
              to_fixed_point(level));
  level_.reset();
}

// --- Phases -----------------------------------------------------------------------------------------------------------

GXVStatus VSHProcessor::set_phase_gated(u32 phase, u64 value) {
  constexpr const char* kNames[] = {"VSH_Prepare", "VSH_Start", "VSH_Calib_Start", "VSH_Calib_Stop",
                                    "VSH_Cancel"};
  if (!display_.is_panel_ready()) return GXV_UNSUPPORTED;
  log_error("VSH: Setup VSH Phase %s with value %llu\n", phase < std::size(kNames) ? kNames[phase] : "?",
            static_cast<unsigned long long>(value));
  if (const GXVStatus status = enter_phase(phase, value); status != GXV_OK) {
    log_error("GXV: VSH Phase set failed\n");
    return status;
  }
  return display_.is_panel_ready() ? GXV_OK : GXV_UNSUPPORTED;
}

GXVStatus VSHProcessor::enter_phase(u32 phase, u64 value) {
  if (!calibration_ || (display_.has_panel_history() && !is_restored_)) {
    log_error("%s: Need VSH calibration data. Please load\n", "set_phase_gated");
    return GXV_NOT_READY;
  }
  const bool was_idle = phase_ >= kStop;
  if (phase > kCancel || (phase != kCancel && phase != (was_idle ? u32{kPrepare} : phase_ + 1)))
    return GXV_INVALID;
  phase_ = phase;
  switch (phase) {
    case kPrepare: prepare_measurement(); break;
    case kStart: start(); break;
    case kMeasure:
      picture_ = static_cast<u8>(value);
      begin_ = _ksq_timebase_now();
      break;
    case kStop: stop(value); break;
    default: return was_idle ? GXV_OK : cancel();
  }
  return GXV_OK;
}

void VSHProcessor::prepare_measurement() {
  begin_.reset();
  end_.reset();
  level_.reset();
  display_.enable_vsh_measurement(true);
  pipe_.publish("SaturatePositiveCount", too_high_ = 0);
  pipe_.publish("SaturateNegativeCount", too_low_ = 0);
  if (host_query_D003() == GXV_OK) return;
  display_.enable_vsh_measurement(false);
  phase_ = kCancel;
}

// Starts the measurement. Until it ends, the colour correction of the panel is disabled.
void VSHProcessor::start() {
  restores_white_ = white_point_.use_ilk1();
  if (restores_white_) white_point_.set_use_ilk1(false);
  temperatures_ = 0;
  is_undisturbed_ = true;
}

void VSHProcessor::restore_white_point() {
  if (std::exchange(restores_white_, false)) white_point_.set_use_ilk1(true);
}

void VSHProcessor::stop(u64 value) {
  end_ = _ksq_timebase_now();
  restore_white_point();
  const GXVStatus status = measure_adc();
  display_.enable_vsh_measurement(false);
  const std::optional<float> level = std::exchange(level_, std::nullopt);
  if (status != GXV_OK)
    phase_ = kCancel;
  else if (value == picture_ && level && is_undisturbed_)
    update(*level);
  else
    log_error("VSH: Non valid APL, calibration data or brightness / temp changed\n");
}

GXVStatus VSHProcessor::cancel() {
  cancel_measurement();
  return measure_adc();
}

void VSHProcessor::cancel_measurement() {
  restore_white_point();
  display_.enable_vsh_measurement(false);
  level_.reset();
}

void VSHProcessor::abort_measurement() {
  if (phase_ < kStop) cancel_measurement();
  phase_ = kCancel;
}

GXVStatus VSHProcessor::measure_adc() {
  u32 average = 0;
  const GXVStatus status = host_query_D004(begin_, end_, &average);
  if (average) reading_ = static_cast<u16>(average);
  log_error("VSH: Average measured ADC value 0x%x\n", reading_);
  return status;
}

// --- Adjustment -------------------------------------------------------------------------------------------------------

void VSHProcessor::update(float level) {
  const float temperature =
      temperatures_ ? temperature_sum_ / static_cast<float>(temperatures_) : temperature_;
  log_error("VSH: Parameters being used for calculation: \n");
  log_error("VSH: UI ID: %u\n", picture_);
  log_error("VSH: Brightness: 0x%x  (FixedPoint 16.16)\n", to_fixed_point(brightness_));
  log_error("VSH: Temperature: 0x%x  (FixedPoint 16.16)\n", to_fixed_point(temperature));
  log_error("VSH: PostPipeAPL: 0x%x  (FixedPoint 16.16)\n", to_fixed_point(level));
  log_error("VSH: Average ADC Measured: 0x%x\n", reading_);
  const auto expected = expected_reading(*calibration_, {picture_, brightness_, temperature, level});
  if (!expected) return;
  log_error("VSH: expected voltage: 0x%x\n", static_cast<u32>(*expected));
  validate_vsh_record();

  const s32 part = static_cast<s32>(gxv_boot_arg("gxv_vsh_errmarg", 100));
  const s32 margin = part ? *expected / part : 0;
  s32 step = 0;
  if (reading_ < *expected - margin)
    step = -1;
  else if (reading_ > *expected + margin)
    step = 1;
  const u8 found = static_cast<u8>(std::clamp(record_.current + step, 0, 255));
  log_error("VSH: Current VSH value 0x%x, new calculated VSH 0x%x\n", record_.current, found);
  auto& history = record_.history;
  std::ranges::rotate(history, history.begin() + 1);
  history.back() = found;
  const auto other = std::ranges::find_if(history, [&](u8 each) { return each != found; });
  if (other == history.end()) {
    apply_voltage(found);
    return;
  }
  log_error(
      "VSH: History value 0x%x not equal to new calculated value 0x%x. Not applying any change to VSH.\n",
      *other, found);
}

namespace {
constexpr s32 kMaxVoltageDrop =
    100;  // how far the voltage may fall below its first value, in steps of the VSH code

u8 read_initial_vsh_value() {
  constexpr const char* kKey = "vsh-t0-value";
  constexpr u8 kDefault = 120;
  const std::vector<u8> stored = read_host_display_property(kKey);
  if (stored.size() != 1) {
    log_error("VSH: Expected key %s not found\n", kKey);
    return kDefault;
  }
  log_error("VSH: Found time_zero_vsh from Ignix = 0x%x\n", stored[0]);
  return stored[0];
}
}  // namespace

// Resets the record to the voltage of a new panel if the record contains values that can't be the result of
// calibrations.
void VSHProcessor::validate_vsh_record() {
  const bool is_valid = record_.is_valid();
  if (!is_valid || !record_.first) record_.first = read_initial_vsh_value();
  const u8 first = record_.first;
  if (!is_valid) {
    log_error("VSH: resetting VSH, valid: %d, version: %d, required version: %d\n", record_.state & 1,
              record_.version(), VshRecord::kVersion);
    set_vsh_value(first);
    return;
  }
  log_error("VSH: hist valid: %d, version: %d\n", 1, record_.version());
  const auto is_far = [this](u8 each) { return std::abs(each - record_.current) > 1; };
  if (std::ranges::any_of(record_.history, is_far) || record_.current < first - kMaxVoltageDrop ||
      record_.current > first)
    set_vsh_value(first);
}

void VSHProcessor::apply_voltage(u8 value) {
  record_.current = value;
  send_vsh_value(value);
  const s32 change = value - record_.first;
  pipe_.publish("CurrentCode", value);
  pipe_.publish("TimezeroDelta", static_cast<u8>(change));
  if (change > 0) pipe_.publish("SaturatePositiveCount", ++too_high_);
  if (change < -kMaxVoltageDrop) pipe_.publish("SaturateNegativeCount", ++too_low_);
}

}  // namespace GXV
