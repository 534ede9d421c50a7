#include "hub/motion/elevation/ski_tracker.h"

#include "common/durations.h"
#include "hub/motion/core/log.h"

constexpr QVRSkiElevationRateTracker::StateMachine::Transition QVRSkiElevationRateTracker::kTransitions[] = {
    {kStopped, kAscentEvent, kAscending, nullptr, &QVRSkiElevationRateTracker::start},
    {kStopped, kWaitEvent, kWaiting, nullptr, &QVRSkiElevationRateTracker::start},
    {kWaiting, kAscentEvent, kAscending, nullptr, &QVRSkiElevationRateTracker::start},
    {kAscending, kStopEvent, kStopped, nullptr, &QVRSkiElevationRateTracker::stop},
    {kWaiting, kStopEvent, kStopped, nullptr, &QVRSkiElevationRateTracker::stop},
    {kAscending, kAscentEndedEvent, kStopped, nullptr, &QVRSkiElevationRateTracker::end_ascent},
    {kWaiting, kDescentEvent, kStopped, nullptr, &QVRSkiElevationRateTracker::begin_descent},
    {kAscending, kDescentEvent, kStopped, nullptr, &QVRSkiElevationRateTracker::begin_descent},
};

void QVRSkiElevationRateTracker::stop(const NoArgument&) {
  is_on_ = false;
  rates_.clear();
}
void QVRSkiElevationRateTracker::end_ascent(const NoArgument& none) {
  stop(none);
  finding_ = kAscentEnded;
}
void QVRSkiElevationRateTracker::begin_descent(const NoArgument& none) {
  stop(none);
  finding_ = kDescent;
}

void QVRSkiElevationRateTracker::command(u8 mode) {
  is_on_ = mode == kAscent || mode == kWait;
  if (mode == kAscent) machine_.handleEvent(*this, kAscentEvent);
  if (mode == kWait) machine_.handleEvent(*this, kWaitEvent);
  if (mode == kStop) machine_.handleEvent(*this, kStopEvent);
}

void QVRSkiElevationRateTracker::update_net_change(s32 net_change, u64 second) {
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
u32 QVRSkiElevationRateTracker::count_newest_if(u32 count, Condition holds) const {
  u32 found = 0;
  for (u32 i = rates_.count() - count; i < rates_.count(); ++i) found += holds(rates_.at(i));
  return found;
}

QVRSkiElevationRateTracker::Result QVRSkiElevationRateTracker::update(const ElevationRecord& elevation,
                                                                      u64 now) {
  constexpr float kFast = 39.9288f;
  finding_ = kNoResult;
  if (is_odd_) update_net_change(static_cast<s32>(elevation.ascended - elevation.descended), now / kSecond);
  is_odd_ = !is_odd_;
  if (!rates_.is_full()) return kNoResult;
  if (count_newest_if(3, [](float rate) { return rate <= -kFast; }) >= 2)
    machine_.handleEvent(*this, kDescentEvent);
  else if (machine_.state() != kAscending &&
           count_newest_if(9, [](float rate) { return rate >= kFast; }) >= 6)
    machine_.handleEvent(*this, kAscentEvent);
  else if (machine_.state() == kAscending && count_newest_if(6, [](float rate) { return rate < kFast; }) >= 4)
    machine_.handleEvent(*this, kAscentEndedEvent);
  return finding_;
}
