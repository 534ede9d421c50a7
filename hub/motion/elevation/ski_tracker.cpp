#include "hub/motion/elevation/ski_tracker.h"

#include "common/durations.h"
#include "hub/motion/core/log.h"

using Self = QVRSkiElevationRateTracker;

constexpr Self::Machine::Transition Self::kTransitions[] = {
    {kStopped, kAscentEvent, kAscending, nullptr, &Self::start},
    {kStopped, kWaitEvent, kWaiting, nullptr, &Self::start},
    {kWaiting, kAscentEvent, kAscending, nullptr, &Self::start},
    {kAscending, kStopEvent, kStopped, nullptr, &Self::stop},
    {kWaiting, kStopEvent, kStopped, nullptr, &Self::stop},
    {kAscending, kAscentEndedEvent, kStopped, nullptr, &Self::end_ascent},
    {kWaiting, kDescentEvent, kStopped, nullptr, &Self::begin_descent},
    {kAscending, kDescentEvent, kStopped, nullptr, &Self::begin_descent},
};

void Self::stop(const NoData&) {
  is_on_ = false;
  rates_.clear();
}
void Self::end_ascent(const NoData& none) {
  stop(none);
  finding_ = kAscentEnded;
}
void Self::begin_descent(const NoData& none) {
  stop(none);
  finding_ = kDescent;
}

void Self::command(u8 mode) {
  is_on_ = mode == kAscent || mode == kWait;
  if (mode == kAscent) machine_.handleEvent(*this, kAscentEvent);
  if (mode == kWait) machine_.handleEvent(*this, kWaitEvent);
  if (mode == kStop) machine_.handleEvent(*this, kStopEvent);
}

void Self::update_net_change(s32 net_change, u64 second) {
  if (last_second_ != kNever) {
    const double rate =
        (static_cast<double>(net_change) - last_net_) / static_cast<double>(second - last_second_);
    rates_.push(static_cast<float>(rate));
    QVR_LOG("Ski elevation rate, timestamp, %llu, rate, %f", second, rates_.newest());
  }
  last_second_ = second;
  last_net_ = net_change;
}

template <typename Condition>
u32 Self::count_newest(u32 count, Condition holds) const {
  u32 found = 0;
  for (u32 i = rates_.count() - count; i < rates_.count(); ++i) found += holds(rates_.at(i));
  return found;
}

Self::Result Self::update(const ElevationRecord& elevation, u64 now) {
  constexpr float kFast = 39.9288f;
  finding_ = kNothing;
  if (is_odd_) update_net_change(static_cast<s32>(elevation.ascended - elevation.descended), now / kSecond);
  is_odd_ = !is_odd_;
  if (!rates_.is_full()) return kNothing;
  if (count_newest(3, [](float rate) { return rate <= -kFast; }) >= 2)
    machine_.handleEvent(*this, kDescentEvent);
  else if (machine_.state() != kAscending && count_newest(9, [](float rate) { return rate >= kFast; }) >= 6)
    machine_.handleEvent(*this, kAscentEvent);
  else if (machine_.state() == kAscending && count_newest(6, [](float rate) { return rate < kFast; }) >= 4)
    machine_.handleEvent(*this, kAscentEndedEvent);
  return finding_;
}
