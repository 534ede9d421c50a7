#include "sense/merva/turning/detection.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "sense/merva/device/counters.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/device/summary.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/settings.h"
#include "sense/merva/turning/detents.h"
#include "sense/platform/timebase.h"

MervaDetectionPhase merva_detect_mode = kMervaInactive;

namespace {
constexpr s16 kMaxStepsPerWindow = 2;
constexpr u64 kWindowMicroseconds = 16'000;

MervaTurnCounter counter;
u64 start, idle, last_tick;  // in microseconds

s32 speed_seen;
bool is_first_frame;  // there is no previous frame to compare with

void check_for_motion() {
  constexpr s32 kSpeed = 5461;
  if (std::abs(speed_seen) < kSpeed) return;
  merva_summary_restart_numbering();
  merva_set_detect_mode(kMervaCollectingSteps);
}

void report_turn(s16 result, u64 now) {
  merva_orientation_update(static_cast<s8>(result), static_cast<u16>((now - start) / 1000));
  merva_orientation_report_send();
  merva_summary_restart_numbering();
  merva_detect_reset();
}

void detect_turn() {
  constexpr u64 kTimeout = 500'000;
  const auto& [threshold, is_inverted, filters, counts_both_directions] = merva_settings.orientation;
  const u64 now = microseconds_now();
  const s32 sum = counter.sum(filters);
  const s32 forward = is_inverted ? -sum : sum;
  const s32 compared = counts_both_directions ? std::abs(sum) : forward;
  if (compared >= threshold) {
    report_turn(counter.result(filters, counts_both_directions), now);
    return;
  }
  if (const u64 last = std::exchange(last_tick, now)) idle += now - last;
  if (idle >= kTimeout) merva_set_detect_mode(kMervaWaitingForMovement);
}
}  // namespace

void MervaTurnCounter::add(s16 step, u64 now, bool filters, bool counts_both_directions) {
  Direction& direction = directions_[step < 0];
  direction.raw = static_cast<s16>(direction.raw + step);
  if (!filters) return;
  direction.window = static_cast<s16>(direction.window + step);
  has_moved_ |= std::abs(direction.window) >= kMaxStepsPerWindow;
  if (const u64 last = std::exchange(last_, now)) window_time_ += now - last;
  if (window_time_ >= kWindowMicroseconds) close_window(direction, counts_both_directions);
}

// Adds the steps of the finished window to the sums. If only one direction counts, `window_time_` is not reset, so
// after the first window, every frame closes a window.
void MervaTurnCounter::close_window(Direction& direction, bool counts_both_directions) {
  const auto count = [](Direction& counted) {
    counted.filtered = static_cast<s16>(
        counted.filtered + std::clamp<s16>(counted.window, -kMaxStepsPerWindow, kMaxStepsPerWindow));
  };
  if (counts_both_directions) {
    for (Direction& each : directions_) {
      count(each);
      each.window = 0;
    }
    window_time_ = 0;
  } else {
    count(direction);
    total_ = static_cast<s16>(total_ + direction.window);
    direction.window = 0;
  }
  last_ = 0;
}

s16 MervaTurnCounter::sum(bool filters) const {
  const auto& [forward, back] = directions_;
  return static_cast<s16>(has_moved_ && filters ? forward.filtered + back.filtered : forward.raw + back.raw);
}
s16 MervaTurnCounter::result(bool filters, bool counts_both_directions) const {
  return has_moved_ && !counts_both_directions ? total_ : sum(filters);
}

void merva_detection_add_step(s16 step, s32 speed) {
  if (merva_detect_mode == kMervaWaitingForMovement) {
    speed_seen = std::exchange(is_first_frame, false) ? 0 : speed;
  } else if (merva_detect_mode == kMervaCollectingSteps) {
    const auto& settings = merva_settings.orientation;
    counter.add(step, microseconds_now(), settings.filters, settings.counts_both_directions);
    merva_step_output(step);
  }
}

void merva_orientation_tick() {
  if (merva_detect_mode == kMervaWaitingForMovement)
    check_for_motion();
  else if (merva_detect_mode == kMervaCollectingSteps)
    detect_turn();
}

void merva_detect_reset() {
  counter = {};
  idle = last_tick = 0;
  start = microseconds_now();
}

void merva_speed_reset() {
  speed_seen = 0;
  is_first_frame = true;
  merva_detect_reset();
}

void merva_set_detect_mode(MervaDetectionPhase mode) {
  const MervaDetectionPhase before = merva_detect_mode;
  if (mode == before) return;
  merva_chip_stop(true);
  if (mode == kMervaWaitingForMovement) {
    if (before == kMervaCollectingSteps) ++merva_detection_counts.ends;
    speed_seen = 0;
    is_first_frame = true;
    merva_chip_mode = merva_settings.saves_power ? kMervaFrameBatches : kMervaSingleFrames;
    merva_chip_set_rate(kMervaIdleRateIndex);
  } else {
    if (before == kMervaWaitingForMovement) {
      ++merva_detection_counts.starts;
      ++merva_statistics.collections;
    }
    merva_detect_reset();
    merva_chip_set_rate(kMervaTurningFrameRateIndex);
    merva_chip_mode = kMervaSingleFrames;
  }
  merva_chip_start();
  merva_detect_mode = mode;
}
