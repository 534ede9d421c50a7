/*
 * Searches the pressure history on both sides of an impact's peak for a stable second and sends
 * the difference in altitude to the host. startDistance() starts the search before the impact, and
 * later calls of add() drive the state machine by at most one event each, so the search after the
 * impact begins in a later call than the one that ended the first search. If either search fails,
 * the report contains NaN for both altitudes and the distance.
 */
#include "hub/motion/fall/distance.h"

#include <array>

#include "hub/motion/core/log.h"
#include "hub/motion/maths/altitude.h"
#include "hub/motion/maths/order.h"

// A new impact restarts the measurement from every state, so an unfinished one is dropped without
// a report. Both success and failure lead back to kIdle, in which add() ignores the samples.
constinit const std::array<FallDistance::StateMachine::Transition, 7> FallDistance::kTransitions = {{
    {kIdle, kImpact, kSearchingAltitudeBeforeImpact, nullptr, &FallDistance::log_impact},
    {kSearchingAltitudeBeforeImpact, kImpact, kSearchingAltitudeBeforeImpact, nullptr,
     &FallDistance::log_impact},
    {kSearchingAltitudeAfterImpact, kImpact, kSearchingAltitudeBeforeImpact, nullptr,
     &FallDistance::log_impact},
    {kSearchingAltitudeBeforeImpact, kAltitudeBeforeImpactFound, kSearchingAltitudeAfterImpact, nullptr,
     &FallDistance::log_altitude_before_impact},
    {kSearchingAltitudeBeforeImpact, kNoAltitudeBeforeImpact, kIdle, nullptr,
     &FallDistance::report_no_altitude_before_impact},
    {kSearchingAltitudeAfterImpact, kAltitudeAfterImpactFound, kIdle, nullptr,
     &FallDistance::report_distance},
    {kSearchingAltitudeAfterImpact, kNoAltitudeAfterImpact, kIdle, nullptr,
     &FallDistance::report_no_altitude_after_impact},
}};

namespace {
constexpr u32 kWindowSampleCount = 5;  // in samples: one second of pressure samples
// In microseconds. Five seconds and a window of one second still fit into the seven seconds of the
// history.
constexpr u64 kAltitudeSearchDuration = 5'000'000;

// Returns the median altitude of the second that begins at `from`, or NaN if the pressure was not constant.
float stable_altitude_from(const PressureHistory& history, u32 from) {
  constexpr float kQuiet = 0.2f;  // in metres
  QVRRingBuffer<float, kWindowSampleCount> altitudes;
  // The caller must make sure that the history holds a full window from this index on.
  for (u32 i = from; i < from + kWindowSampleCount; ++i)
    altitudes.push(altitude_from_pressure(history.at(i).pressure));
  // Compares the extremes, so a single outlier makes the window unstable: 100 to 100.15 metres
  // passes, 100 to 100.25 does not.
  const bool is_quiet = altitudes.maxFrom(0) - altitudes.minFrom(0) < kQuiet;
  return is_quiet ? QVR_ring_median(altitudes) : std::numeric_limits<float>::quiet_NaN();
}
}  // namespace

void FallDistance::startDistance() {
  // The peak is copied, so later changes of the record do not move the search. The search after
  // the impact starts with the first sample later than the peak.
  peak_ = examined_until_ = impact_.peakTimestamp;
  before_ = after_ = {};
  machine_.handleEvent(*this, kImpact);
}

void FallDistance::add(const PressureHistory& history) {
  if (!history.count()) return;
  const u64 newest = history.newest().time;
  if (machine_.state() == kSearchingAltitudeBeforeImpact) {
    // Gives up only when a sample is newer than the peak, since samples from before the impact may
    // arrive until then.
    if (find_altitude_before_impact(history))
      machine_.handleEvent(*this, kAltitudeBeforeImpactFound);
    else if (newest > peak_)
      machine_.handleEvent(*this, kNoAltitudeBeforeImpact);
  } else if (machine_.state() == kSearchingAltitudeAfterImpact) {
    // Searching before checking the time gives samples that arrive late one more chance.
    if (find_altitude_after_impact(history))
      machine_.handleEvent(*this, kAltitudeAfterImpactFound);
    else if (newest > peak_ + kAltitudeSearchDuration)
      machine_.handleEvent(*this, kNoAltitudeAfterImpact);
  }
}

// Finds the last second of constant pressure before the impact.
bool FallDistance::find_altitude_before_impact(const PressureHistory& history) {
  // Goes from the newest sample to the oldest, so the stable second closest to the impact wins.
  // The decrement within the condition also handles index 0 without wrapping.
  for (u32 i = history.count(); i-- > 0;) {
    // Skips windows that would reach past the newest sample: with 12 samples, the last possible
    // start is index 7.
    if (i + kWindowSampleCount > history.count()) continue;
    // The window must end before the peak and start less than five seconds before it. Adding the
    // duration to the sample's time avoids a subtraction that would wrap for a peak within the
    // first five seconds.
    if (history.at(i + kWindowSampleCount - 1).time >= peak_ ||
        history.at(i).time + kAltitudeSearchDuration <= peak_)
      continue;
    before_ = {history.at(i).time, stable_altitude_from(history, i)};
    if (!std::isnan(before_.altitude)) return true;
  }
  return false;
}

// Finds the first second of constant pressure after the impact, among the samples that were not examined yet.
bool FallDistance::find_altitude_after_impact(const PressureHistory& history) {
  const u64 since = examined_until_;
  // The last four samples cannot start a full window yet. They stay unexamined and get their turn
  // when more samples have arrived.
  for (u32 i = 0; i + kWindowSampleCount <= history.count(); ++i) {
    if (history.at(i).time <= since) continue;
    examined_until_ = history.at(i).time;
    after_ = {examined_until_, stable_altitude_from(history, i)};
    if (!std::isnan(after_.altitude)) return true;
  }
  return false;
}

void FallDistance::log_impact(const NoArgument&) {
  QVR_LOG("fallDistPeakTS, %llu, impactDetected, fallImpactTimestamp, %llu, fallOperatingMode, %u", peak_,
          u64{impact_.impactTimestamp}, impact_.operatingMode);
}

void FallDistance::log_altitude_before_impact(const NoArgument&) {
  QVR_LOG("fallDistPeakTS, %llu, beforeImpactElev, %f, fallImpactTimestamp, %llu, fallOperatingMode, %u",
          peak_, before_.altitude, u64{impact_.impactTimestamp}, impact_.operatingMode);
}

void FallDistance::report_no_altitude_before_impact(const NoArgument&) {
  QVR_LOG("fallDistPeakTS, %llu, beforeImpactFailed, fallImpactTimestamp, %llu, fallOperatingMode, %u", peak_,
          u64{impact_.impactTimestamp}, impact_.operatingMode);
  onDistanceResult({}, {});
}

void FallDistance::report_no_altitude_after_impact(const NoArgument&) {
  QVR_LOG("fallDistPeakTS, %llu, afterImpactFailed, fallImpactTimestamp, %llu, fallOperatingMode, %u", peak_,
          u64{impact_.impactTimestamp}, impact_.operatingMode);
  // Passes empty altitudes instead of the members, because `before_` holds a valid altitude here
  // and `after_` may hold the time of an unstable window.
  onDistanceResult({}, {});
}

void FallDistance::report_distance(const NoArgument&) {
  QVR_LOG(
      "fallDist, %f, peakTS, %llu, beforeImpactElev, %f, AfterImpactElev, %f, fallImpactTimestamp, %llu, "
      "fallOperatingMode, %u",
      before_.altitude - after_.altitude, peak_, before_.altitude, after_.altitude,
      u64{impact_.impactTimestamp}, impact_.operatingMode);
  onDistanceResult(before_, after_);
}

void FallDistance::onDistanceResult(const StableAltitude& before, const StableAltitude& after) {
  // Positive if the wearer ended up lower: 12.5 metres before and 10 after give 2.5. A NaN on
  // either side makes the distance NaN.
  impact_.fallDistance = before.altitude - after.altitude;
  host_.send(FallDistanceReport{.sentAt = host_.now(),
                                .impactTimestamp = impact_.impactTimestamp,
                                .operatingMode = impact_.operatingMode,
                                .peakTimestamp = peak_,
                                .before = before.altitude,
                                .after = after.altitude,
                                .before_time = before.time,
                                .after_time = after.time,
                                .distance = impact_.fallDistance});
}
