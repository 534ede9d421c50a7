#include "sense/variants/first_generation/quolla/quolla.h"

#include <algorithm>
#include <cstring>

#include "kernel/crash.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/optical/gain_control/settings.h"
#include "sense/optical/modes.h"
#include "sense/optical/plain_algorithm.h"
#include "sense/platform/startup.h"
#include "sense/variants/first_generation/optical/measurements.h"

u8 quolla_state;
QuollaSetup quolla_setup;

namespace {
// A copy of the settings that the front end measures with, since the host may edit the set-up meanwhile.
struct ActiveSettings {
  char sequence[kMaxQuollaSequenceLength], measurements[kMaxQuollaPatterns][kMaxQuollaPatternEntries];
  OpticalConfiguration configuration;
  OpticalMeasurement measurement[kMaxQuollaSlots];
  u8 selections[kMaxQuollaSlots];
} measuring;

void reset_quolla_setup() {
  quolla_setup = {};
  for (u32 i = 0; i < kMaxQuollaSlots; ++i) {
    QuollaSlot& slot = quolla_setup.slots[i];
    slot.slot = static_cast<u8>(i);
    for (u32 sub = 0; sub < std::size(slot.photodiode); ++sub)
      slot.photodiode[sub].code = sample_code(kFirstQuollaMeasurementIndex + i, sub);
  }
}

// The host selects the photodiodes of each slot. This function copies the selection to all pattern items that measure
// with the slot. It fails if an item refers to a missing slot.
CommStatus commit() {
  const auto patterns = std::span(quolla_setup.patterns).first(quolla_setup.pattern_count);
  for (QuollaPattern& pattern : patterns)
    for (QuollaPatternEntry& item : std::span(pattern.items).first(pattern.count)) {
      const u32 slot = item.measurement - kFirstQuollaMeasurementIndex;
      if (slot >= quolla_setup.slot_count) return CommStatus::failed;
      item.photodiodes = quolla_setup.slots[slot].photodiodes;
    }
  return CommStatus::ok;
}

// Returns whether the front end can measure the sequence: it must not be empty or contain an empty pattern.
bool can_measure_pattern_sequence() {
  const auto sequence = std::span(quolla_setup.sequence).first(quolla_setup.length);
  return quolla_setup.rate && !sequence.empty() && std::ranges::all_of(sequence, [](u8 pattern) {
           return pattern < OpticalConfiguration::kMaxPatterns && quolla_setup.patterns[pattern].count;
         });
}

// Returns the number of the LED whose light a photodiode measures: 0 to 4, or 5 to 12 if `is_monitored` is set. The
// chip switches a watched LED off when there is too much light.
u8 led_of(const QuollaSlot::Photodiode& photodiode) {
  constexpr u8 kUnmonitoredLeds = 5, kMonitoredLeds = 8;
  const bool exists = photodiode.light < (photodiode.is_monitored ? kMonitoredLeds : kUnmonitoredLeds);
  return exists ? static_cast<u8>(photodiode.light + photodiode.is_monitored * kUnmonitoredLeds) : kNoLed;
}

// Returns the sub-measurements to make: those that are used and for which the host has chosen photodiodes.
u8 selected_sub_measurements(const QuollaSlot& slot) {
  constexpr u8 kNoChoice = 15;
  u32 used = slot.photodiodes;
  for (u32 sub = 0; sub < std::size(slot.photodiode); ++sub)
    if (slot.photodiode[sub].choice == kNoChoice) used &= ~(1u << sub);
  return static_cast<u8>(used | used << 4);
}

void prepare_measurement() {
  const QuollaSetup& from = quolla_setup;
  std::transform(from.sequence, from.sequence + from.length, measuring.sequence,
                 [](u8 pattern) { return static_cast<char>('0' + pattern); });
  measuring.configuration = {
      .rate = from.rate, .sequence = {measuring.sequence, from.length}, .patterns = {}};
  for (u32 i = 0; i < OpticalConfiguration::kMaxPatterns; ++i) {
    const QuollaPattern& pattern = from.patterns[i];
    std::transform(pattern.items, pattern.items + pattern.count, measuring.measurements[i],
                   [](const QuollaPatternEntry& item) { return static_cast<char>(+item.measurement); });
    measuring.configuration.patterns[i] = {measuring.measurements[i], pattern.count};
  }
  for (u32 i = 0; i < kMaxQuollaSlots; ++i) {
    const QuollaSlot& slot = from.slots[i];
    const auto& [first, second, third, fourth] = slot.photodiode;
    measuring.measurement[i] = {slot.slot,
                                first.light,
                                first.is_monitored,
                                {first.choice, second.choice, third.choice, fourth.choice}};
    host_leds[i] = led_of(first);
    agc_set_host_measurement(i, first.light, first.is_monitored);
    measuring.selections[i] = selected_sub_measurements(slot);
  }
}

CommStatus start_measurement() {
  if (quolla_state == kQuollaBeingEdited || optical_is_streaming() || optical_is_mode_change_pending())
    return CommStatus::wrong_state;
  if (!can_measure_pattern_sequence()) return CommStatus::failed;
  prepare_measurement();
  return CommStatus::ok;
}

u32 quolla_configure(optical_alg_requirement* needs, u8) {
  constexpr u32 kMotionPeriod = 10'000;
  agc_client_enable(kAgcHostClient, 1);
  *needs = {.accelerometer_period = kMotionPeriod, .requests = kHostRequestFlag};
  return 0;
}

constinit optical_alg_desc quolla = [] {
  optical_alg_desc algorithm = make_gain_control_algorithm<kAgcHostClient, 0>(kQuollaMeasurement);
  algorithm.configure = quolla_configure;
  return algorithm;
}();

bool start() { return optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &quolla); }
}  // namespace

REGISTER_START(quolla, start);

CommStatus te_quolla_state_set(u32 state) {
  if (state == quolla_state) return CommStatus::ok;
  if (state >= kQuollaStateCount) KSQ_abort("te_quolla_state_set unknown state %d", state);
  if (state == kQuollaBeingEdited && quolla_state == kQuollaMeasuring) return CommStatus::wrong_state;
  CommStatus result = CommStatus::ok;
  if (state == kQuollaMeasuring)
    result = start_measurement();
  else if (quolla_state == kQuollaBeingEdited)
    result = commit();
  if (!result) return result;
  if (state == kQuollaBeingEdited) reset_quolla_setup();
  quolla_state = static_cast<u8>(state);
  return CommStatus::ok;
}

void te_quolla_get_optical_measurement(void* out, u32 measurement) {
  const u32 slot = measurement - kFirstQuollaMeasurementIndex;
  if (slot >= kMaxQuollaSlots)
    KSQ_abort("te_quolla_get_optical_measurement invalid meas_idx %u", measurement);
  std::memcpy(out, &quolla_setup.slots[slot], sizeof(QuollaSlot));
}

const OpticalConfiguration& quolla_configuration() { return measuring.configuration; }
const OpticalMeasurement& quolla_measurement(u32 measurement) {
  return measuring.measurement[measurement - kFirstQuollaMeasurementIndex];
}
u8 quolla_sub_measurement_mask(u32 measurement) {
  return measuring.selections[measurement - kFirstQuollaMeasurementIndex];
}
