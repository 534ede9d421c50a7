#include "sense/variants/first_generation/optical/arbiter.h"

#include <utility>

#include "kernel/crash.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/front_end.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"
#include "sense/variants/first_generation/optical/measurements.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"
#include "sense/variants/first_generation/orvane/settings.h"

SelectedScanPattern hw_arbiter_programmed{0, kNoScanPattern}, hw_arbiter_in_force{0, kNoScanPattern};
bool hw_arbiter_frame_is_stable, hw_arbiter_is_suspended;

namespace {
constexpr u32 kModeChangeDoneStatus = 0, kModeChangeFailedStatus = 1, kModeChangeNotAllowedStatus = 2;
constexpr u32 kSlotCount = 16, kSubMeasurementCount = 4;

struct DeferredSetting {
  bool is_pending;
  u8 value;
};
DeferredSetting currents[kSlotCount], gains[kSlotCount][kSubMeasurementCount], bits[kSlotCount];
bool has_deferred;

void defer(DeferredSetting& setting, u32 value) {
  setting = {true, static_cast<u8>(value)};
  has_deferred = true;
}

template <typename Function>
void for_each_algorithm(u8 group, Function function) {
  for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
    for (optical_alg_desc* algorithm : optical_algorithms(group, list)) function(*algorithm);
}

// Removes the additional measurements (kExtras) if they cannot be combined with the other requests. If a set of lights
// is requested (kForms), they also require a request of kPlain or kOthers. If no set is requested, they require a
// request of kPlain and none of kOthers. The host's own pattern never contains them.
u64 remove_unsupported_extra_measurements(u64 requests) {
  constexpr u64 kExtras = 0x0100'0100'0017'8000;
  constexpr u64 kAnyExtra = 0x17'8000, kForms = 1 << 18 | 1 << 20, kPlain = 0x3E, kOthers = 0x3C0;
  if (!(requests & kAnyExtra)) return requests;
  const bool has_plain = requests & kPlain, has_others = requests & kOthers;
  const bool is_served = requests & kForms ? has_plain || has_others : has_plain && !has_others;
  return requests & kHostRequestFlag || !is_served ? requests & ~kExtras : requests;
}

CommStatus program_chip_patterns(const OpticalConfiguration& configuration) {
  CommStatus result = CommStatus::ok;
  for (u32 pattern = 0; pattern < OpticalConfiguration::kMaxPatterns; ++pattern) {
    const auto& measurements = configuration.patterns[pattern];
    if (measurements.empty()) continue;
    result |= orvane_pri_pattern_length_set(pattern, static_cast<u32>(measurements.size()));
    for (u32 entry = 0; entry < measurements.size(); ++entry) {
      const u32 slot = optical_measurement(static_cast<u8>(measurements[entry])).slot;
      result |= orvane_pri_pattern_slot_set(pattern, entry, slot);
    }
  }
  return result;
}

CommStatus program_measurement(const OpticalConfiguration& configuration, u32 number) {
  constexpr u32 kNoPhotodiode = 15;
  const OpticalMeasurement& measurement = optical_measurement(number);
  const u32 selection = used_photodiodes(configuration, number);
  CommStatus result = CommStatus::ok;
  for (u32 sub = 0; sub < kSubMeasurementCount; ++sub)
    result |= orvane_pri_slot_pd_set(measurement.slot, sub,
                                     selection >> sub & 1 ? measurement.photodiodes[sub] : kNoPhotodiode);
  return result | orvane_pri_slot_flag_set(measurement.slot, 1, selection != 0) |
         orvane_pri_slot_mode_set(measurement.slot, led_drive_mode(configuration, number)) |
         orvane_pri_slot_type_set(measurement.slot, 0, measurement.type) |
         orvane_pri_slot_flag_set(measurement.slot, 0, measurement.is_monitored);
}

template <typename Function>
CommStatus for_each_measurement(const OpticalConfiguration& configuration, Function function) {
  u64 done = 0;
  CommStatus result = CommStatus::ok;
  for (const auto& pattern : configuration.patterns)
    for (const char measurement : pattern) {
      const u32 number = static_cast<u8>(measurement);
      const u64 bit = u64{1} << number;
      if (!(done & bit)) result |= function(configuration, number);
      done |= bit;
    }
  return result;
}

CommStatus program(const OpticalConfiguration& configuration) {
  constexpr u32 kPeriodUnits = 32768;  // units per second
  const u32 length = static_cast<u32>(configuration.sequence.size());
  CommStatus result =
      orvane_pri_period_set(kPeriodUnits / configuration.rate) | program_chip_patterns(configuration) |
      for_each_measurement(configuration, program_measurement) | orvane_pri_seq_length_set(length);
  for (u32 position = 0; position < length; ++position)
    result |= orvane_pri_seq_pattern_set(position, configuration.pattern_at(position));
  return result;
}

bool needs_new_configuration(u64 requests) {
  return hw_arbiter_config_index(requests) != configuration_index(hw_arbiter_programmed.pattern);
}

const OpticalMeasurement* find_measurement(u32 measurement) {
  return optical_measurement_exists(measurement) ? &optical_measurement(measurement) : nullptr;
}
}  // namespace

// A running chip adopts written settings between two frames. The next ones may be written as soon as a frame shows that
// the previous ones are in force. A silent chip gets them when it starts again.
bool front_end_may_be_programmed() {
  const OrvaneFrontEnd::State state = orvane_pri.state();
  return state == OrvaneFrontEnd::kIdle || orvane_pri.is_direct ||
         (state == OrvaneFrontEnd::kRunning && hw_arbiter_frame_is_stable) ||
         front_end_state() == FrontEndState::unresponsive;
}

u32 hw_arbiter_config_index(u64 requests) { return configuration_index(scan_pattern_for(requests)); }
const OpticalConfiguration& hw_arbiter_config_of(u64 requests) {
  return scan_pattern_configuration(scan_pattern_for(requests));
}
const OpticalConfiguration* hw_arbiter_config_current() {
  const u32 pattern = hw_arbiter_in_force.pattern;
  return pattern == kNoScanPattern ? nullptr : &scan_pattern_configuration(pattern);
}
u32 hw_arbiter_rate_of(u64 requests) { return hw_arbiter_config_of(requests).rate; }

void hw_arbiter_switch_failed() {}  // the running configuration stays in force
void hw_arbiter_discard_configuration() { hw_arbiter_programmed = hw_arbiter_in_force = {0, kNoScanPattern}; }

void hw_arbiter_reset(u32 mode_key) {
  constexpr struct {
    u32 mode_key;
    u8 group;
  } kIdleModes[] = {{kHeartRateIdleKey, kHeartRateGroup},
                    {kFerraneIdleKey, kFerraneGroup},
                    {kVandrelIdleKey, kVandrelGroup}};
  for (const auto& [key, group] : kIdleModes)
    if (key == mode_key) {
      for_each_algorithm(group, [](optical_alg_desc& each) { each.requests = 0; });
      return;
    }
  KSQ_abort("HW Arbiter reset bad params %d", mode_key);
}

void hw_arbiter_combined_key(u64* requests) {
  for (const u8 group : {kVandrelGroup, kHeartRateGroup, kFerraneGroup})
    for_each_algorithm(group, [requests](const optical_alg_desc& each) {
      if (each.state != kAlgorithmIdle) *requests |= each.requests;
    });
  *requests = remove_unsupported_extra_measurements(*requests);
}

void hw_arbiter_apply() {
  if (hw_arbiter_is_suspended) return;
  SelectedScanPattern wanted{};
  hw_arbiter_combined_key(&wanted.requests);
  if (wanted.requests == hw_arbiter_programmed.requests) return;
  wanted.pattern = scan_pattern_for(wanted.requests);
  const bool is_idle = wanted.pattern == kNoScanPattern;
  if (!is_idle && needs_new_configuration(wanted.requests) &&
      !program(scan_pattern_configuration(wanted.pattern)))
    KSQ_abort("[optical]: unexpected optical_hw_arbiter_apply error");
  hw_arbiter_programmed = wanted;
  if (is_idle)
    ignore(orvane_pri_request_stop());
  else
    ignore(orvane_pri_request_start());
  const bool is_in_force =
      configuration_index(wanted.pattern) == configuration_index(hw_arbiter_in_force.pattern);
  // If the chip already uses this configuration, no frame will report a new one, so the pattern is in force
  // immediately.
  if (is_in_force) hw_arbiter_confirm_configuration();
}

namespace {
void report_scan_pattern() {
  static u16 number;
  const u64 requests = hw_arbiter_in_force.requests;
  struct [[gnu::packed]] {
    u8 report = 0x60;
    u16 number;
    u8 tag;
    u64 requests;
    u16 pattern;
    struct [[gnu::packed]] {
      u16 light, motion;
    } rates[kOpticalAlgorithmGroupCount];
    u8 reserved[8] = {};
  } report{.number = number++,
           .tag = optical_settings.report_tag,
           .requests = requests,
           .pattern = static_cast<u16>(hw_arbiter_in_force.pattern)};
  static_assert(sizeof report == 34);
  for (u32 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    report.rates[group] = {static_cast<u16>(hw_arbiter_rate(group, requests, true)),
                           static_cast<u16>(hw_arbiter_rate2(group, requests, true))};
  optical_report_send(&report, sizeof report);
}
}  // namespace

void hw_arbiter_update_leds() {
  static bool were_allowed = true;
  const bool are_allowed = orvane_pri.saturation.is_allowed;
  if (std::exchange(were_allowed, are_allowed) == are_allowed ||
      hw_arbiter_programmed.pattern == kNoScanPattern)
    return;
  ignore(for_each_measurement(scan_pattern_configuration(hw_arbiter_programmed.pattern),
                              [](const OpticalConfiguration& configuration, u32 number) {
                                return orvane_pri_slot_mode_set(optical_measurement(number).slot,
                                                                led_drive_mode(configuration, number));
                              }));
}

void hw_arbiter_confirm_configuration() {
  const u32 before = std::exchange(hw_arbiter_in_force, hw_arbiter_programmed).pattern;
  if (before != hw_arbiter_in_force.pattern) report_scan_pattern();
}

void hw_arbiter_release(optical_alg_desc* algorithm) {
  algorithm->requests = 0;
  u64 combined = 0;
  hw_arbiter_combined_key(&combined);
  if (needs_new_configuration(combined)) hw_arbiter_apply();
}

bool hw_arbiter_pattern_update(optical_alg_desc* algorithm, u8 mode_key) {
  optical_alg_requirement needs;
  if (algorithm->configure) algorithm->configure(&needs, mode_key);
  accel_svc_request_start(algorithm->alg_id, needs.accelerometer_period, needs.accelerometer_option);
  algorithm->requests = needs.requests;
  u64 combined = 0;
  hw_arbiter_combined_key(&combined);
  const bool changes = needs_new_configuration(combined);
  hw_arbiter_apply();
  constexpr u32 kSkinLight = 22;
  if (algorithm->alg_id == kFerraneDetector) hw_arbiter_slot_bit(kSkinLight, 0);
  return changes;
}

u32 hw_arbiter_slot_bit(u32 measurement, u32 on) {
  const OpticalMeasurement* const record = find_measurement(measurement);
  if (!record) return kModeChangeFailedStatus;
  if (front_end_may_be_programmed()) return !orvane_pri_slot_bit_set(record->slot, on);
  defer(bits[record->slot], on);
  return kModeChangeDoneStatus;
}

u32 hw_arbiter_slot_flag(u32 measurement, u32 current) {
  const OpticalMeasurement* const record = find_measurement(measurement);
  if (!record) return kModeChangeFailedStatus;
  defer(currents[record->slot], current);
  return kModeChangeDoneStatus;
}

u32 hw_arbiter_set_gain(u32 measurement, u32 sub, u32 code) {
  const OpticalMeasurement* const record = find_measurement(measurement);
  if (!record) return kModeChangeFailedStatus;
  defer(gains[record->slot][sub], code);
  return kModeChangeDoneStatus;
}

u32 hw_arbiter_slot_pd(u32 measurement, u32 sub, u32 code) {
  const OpticalMeasurement* const record = find_measurement(measurement);
  if (!record) return kModeChangeFailedStatus;
  return front_end_may_be_programmed() ? !orvane_pri_slot_pd_set(record->slot, sub, code)
                                       : kModeChangeNotAllowedStatus;
}

u32 hw_arbiter_slot_mode(u32 measurement, u32 mode) {
  const OpticalMeasurement* const record = find_measurement(measurement);
  if (!record) return kModeChangeFailedStatus;
  return front_end_may_be_programmed() ? !orvane_pri_slot_mode_set(record->slot, mode)
                                       : kModeChangeNotAllowedStatus;
}

void hw_arbiter_write_deferred_settings() {
  if (!std::exchange(has_deferred, false)) return;
  const auto write = [](DeferredSetting& setting, auto set) {
    if (!setting.is_pending) return;
    ignore(set(setting.value));
    setting.is_pending = false;
  };
  for (u32 slot = 0; slot < kSlotCount; ++slot) {
    write(bits[slot], [=](u32 on) { return orvane_pri_slot_bit_set(slot, on); });
    for (u32 sub = 0; sub < kSubMeasurementCount; ++sub)
      write(gains[slot][sub], [=](u32 code) { return orvane_pri_slot_field3_set(slot, sub, code); });
    write(currents[slot], [=](u32 current) { return orvane_pri_slot_byte_set(slot, 0, current); });
  }
}
