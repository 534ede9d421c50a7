#include "sense/optical/switching/acquisition_mode.h"

#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/platform/timebase.h"

OpticalAcquisitionState optical_acquisition{.state = kLedsIdle};
OpticalLedSwitchStatistics optical_led_switch_statistics;

namespace {
// The algorithms that need exclusive use of the LEDs, with a bit for each. `exclusive` contains those that run.
constexpr u32 kExclusiveHeartRateAlgorithmMask = 1 << 0 | 1 << kTachogram | 1 << kBandPass | 1 << kDrossel,
              kExclusiveVandrelAlgorithmMask = 1 << kVandrelMeasurement,
              kExclusiveAlgorithmMask = kExclusiveHeartRateAlgorithmMask | kExclusiveVandrelAlgorithmMask;
u32 exclusive;

struct {
  bool are_on = true;
  u64 off_since;
} lights;
}  // namespace

u32 optical_off_time_bucket(u64 duration) {
  constexpr u64 kDurationLimits[] = {20'000, 40'000, 80'000, 1'000'000, 8'000'000, 60'000'000, 600'000'000};
  return static_cast<u32>(std::ranges::lower_bound(kDurationLimits, duration) - kDurationLimits);
}

void optical_update_exclusive_led_use(u8 enable_id, u8 disable_id) {
  const auto bit = [](u8 id) { return id < 32 ? 1u << id & kExclusiveAlgorithmMask : 0; };
  exclusive = (exclusive | bit(enable_id)) & ~bit(disable_id);
  optical_mode_request(exclusive ? kIgnoreSaturation : kNoAcquisitionMode);
  optical_acquisition.state = exclusive ? kLedsInUse : kLedsIdle;
  optical_sensing_enable();
}

void optical_mode_request(u8 mode) {
  optical_acquisition.requested = mode;
  if (optical_acquisition.forced == kNoAcquisitionMode) optical_mode_apply();
}

void optical_mode_apply() {
  OpticalAcquisitionState& wanted = optical_acquisition;
  u8 mode = wanted.forced;
  if (mode == kNoAcquisitionMode) {
    wanted.applied_default = wanted.default_mode;
    const bool has_precedence = wanted.default_mode == kLedsOffIfSaturated;
    mode = has_precedence || wanted.requested == kNoAcquisitionMode ? wanted.default_mode : wanted.requested;
  }
  ignore(front_end_set_acquisition_mode(mode));
}

void optical_sensing_enable() {
  const bool on = optical_acquisition.state == kLedsIdle ? !optical_acquisition.off_while_idle
                                                         : optical_acquisition.state != kLedsForbidden;
  if (on != lights.are_on) {
    lights.are_on = on;
    if (on) {
      ++optical_led_switch_statistics.switched_on;
      ++optical_led_switch_statistics
            .off_times[optical_off_time_bucket(microseconds_now() - lights.off_since)];
    } else {
      ++optical_led_switch_statistics.switched_off;
      lights.off_since = microseconds_now();
    }
  }
  front_end_allow_leds(on);
}

void optical_mode_release(u8 mode_key) {
  if (mode_key == kContinuousKey) exclusive &= ~kExclusiveHeartRateAlgorithmMask;
  if (mode_key == kVandrelEpisodesKey) exclusive &= ~kExclusiveVandrelAlgorithmMask;
  if (exclusive) return;
  optical_mode_request(kNoAcquisitionMode);
  optical_acquisition.state = kLedsIdle;
  optical_sensing_enable();
}
