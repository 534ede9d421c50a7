#include "sense/skin_contact/contact/contact_checks.h"

#include <algorithm>

#include "sense/skin_contact/contact/contact_limits.h"

namespace {
const ContactLimits& limits = kContactLimits;

bool is_within_drive_limits(u32 signal, const ContactChecks::LightSettings& drive) {
  const u32 product = u32{drive.current} * drive.gain;
  return signal >= limits.min_drive * product && signal <= limits.max_drive * product;
}
bool is_within_monitoring_limits(u32 signal, const ContactChecks::LightSettings& drive) {
  return limits.min_per_gain ? signal >= limits.min_per_gain * drive.gain
                             : is_within_drive_limits(signal, drive);
}

// Calculates limits for the variation of the light by the pulse; see ContactLimits::HeartPulseLimit. No limit exceeds
// `gain`, which is proportional to the front end's gain.
struct LightVariation {
  s64 level, gain;
  s64 squared_limit(const ContactLimits::HeartPulseLimit& pulse_limit) const {
    const s64 limit =
        std::min(level < pulse_limit.floor ? s64{pulse_limit.low} : level / pulse_limit.divisor, gain);
    return limit * limit;
  }
};
}  // namespace

ContactCheckResult ContactChecks::fr_druv_drive_check(u32 signal, const LightSettings& drive) {
  return is_within_drive_limits(signal, drive) ? ContactCheckResult::passed
                                               : record_failure(kSignalImplausibleAfterGainChange);
}

ContactCheckResult ContactChecks::fr_druv_drive_check_tolerant(u32 signal, const LightSettings& drive,
                                                               ContactCheckPhase phase) {
  if (is_within_monitoring_limits(signal, drive)) {
    drive_misses_ = 0;
    return ContactCheckResult::passed;
  }
  if (++drive_misses_ < (phase == ContactCheckPhase::checking ? 1 : 8)) return ContactCheckResult::undecided;
  drive_misses_ = 0;
  return record_failure(kSignalImplausibleForGain);
}

ContactCheckResult ContactChecks::fr_druv_drop_check(u32 signal, u32 level) {
  if (signal >= (128 + 110ull * level) >> 8) {
    drops_ = 0;
    return ContactCheckResult::passed;
  }
  return ++drops_ < 2 ? ContactCheckResult::undecided : record_failure(kLightLevelDropped);
}

ContactCheckResult ContactChecks::fr_druv_range_check(const ContactLightLevels& light) {
  constexpr u16 kWindowSize = 80;
  if (range_misses_ >= kWindowSize) {
    range_misses_ = 0;
    has_requested_tuning_ = !has_requested_tuning_;
    return has_requested_tuning_ ? ContactCheckResult::readjust_gain : record_failure(kSignalOutOfRange);
  }
  if (light.signal() >= limits.range.min && light.signal() - limits.range.min < limits.range.span) {
    range_misses_ = 0;
    has_requested_tuning_ = false;
    return ContactCheckResult::passed;
  }
  ++range_misses_;
  return ContactCheckResult::undecided;
}

bool ContactChecks::has_too_much_light(Tolerance tolerance) {
  const bool is_saturated = saturated_ >= tolerance.saturated;
  if (!is_saturated && bright_ < tolerance.bright) return false;
  (is_saturated ? saturated_ : bright_) = 0;
  record_failure(is_saturated ? kSaturated : kTooBright);
  return true;
}

ContactCheckResult ContactChecks::fr_druv_level_check(const ContactLightLevels& light, bool is_clipped) {
  if (!is_clipped && (light.lit < limits.bright || light.dark < limits.bright_dark)) {
    const bool was_bright = bright_ > 7;
    bright_ = saturated_ = 0;
    return light.lit < limits.bright && was_bright ? ContactCheckResult::next : ContactCheckResult::passed;
  }
  ++bright_;
  saturated_ = light.dark < limits.bright && !is_clipped ? 0 : static_cast<u16>(saturated_ + 1);
  return ContactCheckResult::undecided;
}

ContactCheckResult ContactChecks::fr_druv_acdc_check(u8 gain, const ContactFilter& filter,
                                                     ContactCheckPhase phase) {
  const LightVariation min_for{filter.level(), limits.max_per_gain * s64{gain}};
  const bool is_long = phase == ContactCheckPhase::long_term_monitoring;
  const s64 variance = filter.variance(), own = variance - filter.flicker_variance();
  const s64 enough = min_for.squared_limit(is_long ? limits.enough_for_long : limits.enough);
  const s64 min = is_long ? enough : min_for.squared_limit(limits.min);
  enough_ = static_cast<u32>(enough);
  min_ = static_cast<u32>(min);
  if (variance > enough) {
    const bool is_doubtful =
        phase == ContactCheckPhase::monitoring && variance <= min_for.squared_limit(limits.doubtful);
    return is_doubtful ? ContactCheckResult::undecided : ContactCheckResult::passed;
  }
  if (variance >= min && (is_long || own >= min_for.squared_limit(limits.own))) {
    variation_misses_ = 0;
    return ContactCheckResult::passed;
  }
  if (++variation_misses_ < (phase == ContactCheckPhase::checking ? 1 : 80))
    return ContactCheckResult::undecided;
  variation_misses_ = 0;
  if (phase == ContactCheckPhase::monitoring) return record_failure(kTooLittleVariationWhileMonitoring);
  return record_failure(is_long || variance < min ? kTooLittleVariation : kLampFlicker);
}

void ContactChecks::write_limits(Writer& to) const {
  to.write(enough_);
  to.write(min_);
}

void ContactChecks::write_failure_counts(Writer& to) const {
  for (const u8 count : {drops_, variation_misses_, drive_misses_}) to.write(count);
  to.write(range_misses_);
  for (const u16 count : {bright_, saturated_}) to.write(static_cast<u8>(count));
}

void ContactChecks::write_second_photodiode_counts(Writer& to) const {
  for (const u16 count : {u16{drops_}, u16{drive_misses_}, bright_, saturated_})
    to.write(static_cast<u8>(count));
}
