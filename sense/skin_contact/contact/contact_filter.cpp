#include "sense/skin_contact/contact/contact_filter.h"

#include <algorithm>

namespace {
u32 filtered_value(u32 old, u32 value) { return static_cast<u32>((value + 15ull * old) / 16); }
}  // namespace

void ContactFilter::SampleSeries::set(u32 at, s32 value) {
  const s32 clamped = std::clamp(value >> 10, -4095, 4095), old = values[at];
  values[at] = static_cast<s16>(clamped);
  sum += clamped - old;
  squares += s64{clamped} * clamped - s64{old} * old;
}

void ContactFilter::SampleSeries::update_variance(u32 count) {
  const s64 n = count, half = n / 2, mean = (sum + half) / n;
  variance = (squares + half) / n - mean * mean;
}

void ContactFilter::clear() {
  signal_ = lit_ = dark_ = flicker_ = flicker_lit_ = flicker_dark_ = {};
  next_ = filled_ = window_next_ = count_ = 0;
}

void ContactFilter::restart(const ContactLightLevels& light) {
  clear();
  level_ = light.signal();
  flicker_level_ = light.flicker_signal();
}

void ContactFilter::update_level(const ContactLightLevels& light) {
  level_ = filtered_value(level_, light.signal());
  flicker_level_ = filtered_value(flicker_level_, light.flicker_signal());
}

bool ContactFilter::add(const ContactLightLevels& light, bool takes_short_window) {
  recent_[next_] = light;
  next_ = (next_ + 1) % kFilterTapCount;
  if (filled_ < kFilterTapCount) ++filled_;
  if (follows_at_once_) update_level(light);
  if (filled_ < kFilterTapCount) return false;
  if (!follows_at_once_) update_level(recent_[next_]);  // `next_` is now the position of the oldest value
  levels_[next_] = level_;
  flicker_levels_[next_] = flicker_level_;

  filter();
  const u32 window = takes_short_window ? kShortWindowSize : kWindowSize;
  if (count_ < window) return false;
  for (SampleSeries* const series : {&signal_, &lit_, &dark_, &flicker_}) series->update_variance(window);
  return true;
}

void ContactFilter::filter() {
  constexpr s64 kFilter[kFilterTapCount] = {-1, -10, -29, 40, 40, -29, -10, -1};
  s64 lit = 0, dark = 0, flicker_lit = 0, flicker_dark = 0;
  for (u32 i = 0; i < kFilterTapCount; ++i) {
    const ContactLightLevels& light = recent_[(next_ + i) % kFilterTapCount];
    lit += kFilter[i] * light.lit;
    dark += kFilter[i] * light.dark;
    flicker_lit += kFilter[i] * light.flicker_lit;
    flicker_dark += kFilter[i] * light.flicker_dark;
  }
  const auto narrow = [](s64 value) {
    return static_cast<s32>(std::clamp<s64>(value, -0x4000'0000, 0x4000'0000));
  };
  signal_.set(window_next_, narrow(lit - dark));
  lit_.set(window_next_, narrow(lit));
  dark_.set(window_next_, narrow(dark));
  flicker_.set(window_next_, narrow(flicker_lit - flicker_dark));
  flicker_lit_.set(window_next_, narrow(flicker_lit));
  flicker_dark_.set(window_next_, narrow(flicker_dark));
  window_next_ = (window_next_ + 1) % kWindowSize;
  if (count_ < kWindowSize) ++count_;
}

void ContactFilter::write(Writer& to, s32 ContactLightLevels::*lit, s32 ContactLightLevels::*dark,
                          std::initializer_list<const SampleSeries*> series) const {
  for (const auto part : {lit, dark})
    for (u32 i = 0; i < kFilterTapCount; ++i) to.write(recent_[(next_ + i) % kFilterTapCount].*part);
  for (const SampleSeries* const each : series)
    for (u32 i = 0; i < kWindowSize; ++i) to.write(each->values[(window_next_ + i) % kWindowSize]);
}

void ContactFilter::write_levels(Writer& to, const std::array<u32, kFilterTapCount>& levels) const {
  for (u32 i = 1; i <= kFilterTapCount; ++i)
    to.write(levels[(next_ + i) % kFilterTapCount]);  // the newest level is at `next_`
}

void ContactFilter::write_signal(Writer& to, bool with_levels) const {
  to.write(level_);
  for (const SampleSeries* const series : {&signal_, &lit_, &dark_}) to.write(series->variance);
  write(to, &ContactLightLevels::lit, &ContactLightLevels::dark, {&signal_, &lit_, &dark_});
  if (with_levels) write_levels(to, levels_);
}

void ContactFilter::write_flicker_signal(Writer& to, bool with_levels) const {
  to.write(flicker_level_);
  to.write(flicker_.variance);
  write(to, &ContactLightLevels::flicker_lit, &ContactLightLevels::flicker_dark,
        {&flicker_, &flicker_lit_, &flicker_dark_});
  if (with_levels) write_levels(to, flicker_levels_);
}
