#include "hub/motion/feeds/gyroscope_filter.h"

#include <algorithm>
#include <iterator>

namespace {
constexpr u32 kNominalIntervals[] = {1000, 1250, 2500, 5000, 10000, 20000};
constexpr u32 kMaxFilteredSampleInterval = 28571, kMaxInterval = 65535;
}  // namespace

std::optional<GyroscopeSample> GyroscopeFilter::filter(const GyroscopeSample& sample) {
  constexpr u64 kFirstInterval = 40000;
  const u64 before = last_;
  if (before && sample.time < before) return {};
  u64 interval = kFirstInterval;
  last_ = sample.time;
  if (before) {
    interval = std::min<u64>(sample.time - before, kMaxInterval);
    if (interval < lower_bound_ || interval > upper_bound_) configure(static_cast<u32>(interval));
  } else {
    filter_.restart();
  }
  active_time_ += interval;
  peak_rotation_rate_ = std::max(peak_rotation_rate_, vec3Norm(sample.rate));
  if (!filter_.updateAndTick(sample.rate)) return {};
  return GyroscopeSample{filter_.state(), sample.temperature, sample.time};
}

bool GyroscopeFilter::set_interval(u32 microseconds) {
  if (microseconds == nominal_interval_) return true;
  if (microseconds)
    configure(microseconds);
  else
    last_ = 0;
  return microseconds;
}

void GyroscopeFilter::clear_statistics() {
  active_time_ = 0;
  peak_rotation_rate_ = -1;
}

void GyroscopeFilter::configure(u32 interval) {
  constexpr float kTimeConstant = 0.016f, kWanted = 0.02f;  // in seconds
  if (!interval) {
    last_ = 0;
    return;
  }
  if (interval > kMaxFilteredSampleInterval) {
    nominal_interval_ = interval;
    lower_bound_ = kMaxFilteredSampleInterval;
    upper_bound_ = kMaxInterval;
    filter_.set_time_constant(0, 0);
    filter_.factor = 1;
    filter_.restart();
    return;
  }
  const auto distance = [=](u32 each) { return time_difference(each, interval); };
  u32 i = 0;
  while (i + 1 < std::size(kNominalIntervals) &&
         distance(kNominalIntervals[i + 1]) <= distance(kNominalIntervals[i]))
    ++i;
  if (kNominalIntervals[i] == nominal_interval_) return;
  nominal_interval_ = kNominalIntervals[i];
  lower_bound_ = i == 0 ? 0 : (kNominalIntervals[i - 1] + kNominalIntervals[i]) / 2;
  upper_bound_ = i + 1 == std::size(kNominalIntervals)
                     ? kMaxInterval
                     : (kNominalIntervals[i] + kNominalIntervals[i + 1]) / 2;
  const float seconds = static_cast<float>(nominal_interval_) * 1e-6f;
  filter_.set_time_constant(kTimeConstant, seconds);
  filter_.factor = filter_.countdown = std::max(1u, static_cast<u32>(kWanted / seconds + 0.5f));
}
