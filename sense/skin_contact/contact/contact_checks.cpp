#include "sense/skin_contact/contact/contact_checks.h"

#include <algorithm>

#include "sense/skin_contact/contact/contact_limits.h"

namespace {
const ContactLimits& limits = kContactLimits;

bool fits(u32 signal, const ContactChecks::Drive& drive) {
  const u32 product = u32{drive.current} * drive.gain;
  return signal >= limits.min_drive * product && signal <= limits.max_drive * product;
}
bool still_fits(u32 signal, const ContactChecks::Drive& drive) {
  return limits.min_per_gain ? signal >= limits.min_per_gain * drive.gain : fits(signal, drive);
}

// Calculates limits for the variation of the light by the pulse; see ContactLimits::PulseLimit. No limit exceeds `gain`,
// which is proportional to the front end's gain.
struct Variation {
  s64 level, gain;
  s64 squared(const ContactLimits::PulseLimit& share) const {
    const s64 limit = std::min(level < share.floor ? s64{share.low} : level / share.divisor, gain);
    return limit * limit;
  }
};
}  // namespace

Check ContactChecks::fr_druv_drive_check(u32 signal, const Drive& drive) {
  return fits(signal, drive) ? Check::passed : fail(kOutOfProportionAtOnce);
}

Check ContactChecks::fr_druv_drive_check_tolerant(u32 signal, const Drive& drive, ContactPhase phase) {
  if (still_fits(signal, drive)) {
    drive_misses_ = 0;
    return Check::passed;
  }
  if (++drive_misses_ < (phase == ContactPhase::check ? 1 : 8)) return Check::undecided;
  drive_misses_ = 0;
  return fail(kOutOfProportion);
}

Check ContactChecks::fr_druv_drop_check(u32 signal, u32 level) {
  if (signal >= (128 + 110ull * level) >> 8) {
    drops_ = 0;
    return Check::passed;
  }
  return ++drops_ < 2 ? Check::undecided : fail(kLevelDropped);
}

Check ContactChecks::fr_druv_range_check(const ContactLight& light) {
  constexpr u16 kWindow = 80;
  if (range_misses_ >= kWindow) {
    range_misses_ = 0;
    has_requested_tuning_ = !has_requested_tuning_;
    return has_requested_tuning_ ? Check::retune : fail(kOutOfRange);
  }
  if (light.signal() >= limits.range.min && light.signal() - limits.range.min < limits.range.span) {
    range_misses_ = 0;
    has_requested_tuning_ = false;
    return Check::passed;
  }
  ++range_misses_;
  return Check::undecided;
}

bool ContactChecks::has_too_much_light(Tolerance tolerance) {
  const bool is_saturated = saturated_ >= tolerance.saturated;
  if (!is_saturated && bright_ < tolerance.bright) return false;
  (is_saturated ? saturated_ : bright_) = 0;
  fail(is_saturated ? kSaturated : kTooBright);
  return true;
}

Check ContactChecks::fr_druv_level_check(const ContactLight& light, bool is_clipped) {
  if (!is_clipped && (light.lit < limits.bright || light.dark < limits.bright_dark)) {
    const bool was_bright = bright_ > 7;
    bright_ = saturated_ = 0;
    return light.lit < limits.bright && was_bright ? Check::next : Check::passed;
  }
  ++bright_;
  saturated_ = light.dark < limits.bright && !is_clipped ? 0 : static_cast<u16>(saturated_ + 1);
  return Check::undecided;
}

Check ContactChecks::fr_druv_acdc_check(u8 gain, const ContactFilter& filter, ContactPhase phase) {
  const Variation min_for{filter.level(), limits.max_per_gain * s64{gain}};
  const bool is_long = phase == ContactPhase::watch_long;
  const s64 variance = filter.variance(), own = variance - filter.blank_variance();
  const s64 enough = min_for.squared(is_long ? limits.enough_for_long : limits.enough);
  const s64 min = is_long ? enough : min_for.squared(limits.min);
  enough_ = static_cast<u32>(enough);
  min_ = static_cast<u32>(min);
  if (variance > enough) {
    const bool is_doubtful = phase == ContactPhase::watch && variance <= min_for.squared(limits.doubtful);
    return is_doubtful ? Check::undecided : Check::passed;
  }
  if (variance >= min && (is_long || own >= min_for.squared(limits.own))) {
    variation_misses_ = 0;
    return Check::passed;
  }
  if (++variation_misses_ < (phase == ContactPhase::check ? 1 : 80)) return Check::undecided;
  variation_misses_ = 0;
  if (phase == ContactPhase::watch) return fail(kVariesTooLittleLater);
  return fail(is_long || variance < min ? kVariesTooLittle : kFlickersLikeLamp);
}

void ContactChecks::write_limits(Writer& to) const {
  to.write(enough_);
  to.write(min_);
}

void ContactChecks::write_counts(Writer& to) const {
  for (const u8 count : {drops_, variation_misses_, drive_misses_}) to.write(count);
  to.write(range_misses_);
  for (const u16 count : {bright_, saturated_}) to.write(static_cast<u8>(count));
}

void ContactChecks::write_second_counts(Writer& to) const {
  for (const u16 count : {u16{drops_}, u16{drive_misses_}, bright_, saturated_})
    to.write(static_cast<u8>(count));
}
