#include "sense/accelerometer/motion.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "kernel/scheduler/lock.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/reports.h"
#include "sense/accelerometer/statistics.h"

namespace {
constexpr float kGPerSampleUnit = 1.0f / 65536, kFilterGain = 0.010432414f, kOneInQ24 = 1 << 24;

_ksq_lock motion_lock;  // protects the published values
accel_motion latest;
volatile bool must_complete_block, must_discard_samples;

accel_running_stats magnitudes;
AxisWindow axes[3];
BlockSampleCounts counts;
MagnitudeFilter filter;

s32 variance(const accel_running_stats& stats) {
  return stats.count > 1 ? static_cast<s32>(stats.m2 / static_cast<float>(stats.count - 1) * kOneInQ24) : 0;
}
}  // namespace

void accel_stats_client(const accel_sample* sample) {
  accel_motion motion = latest;
  if (must_discard_samples) {
    must_discard_samples = false;
    std::ranges::fill(axes, AxisWindow{});
    std::ranges::fill(motion.axes, 0);
    counts = {};
    magnitudes = {};
  }
  const float values[] = {static_cast<float>(sample->x) * kGPerSampleUnit,
                          static_cast<float>(sample->y) * kGPerSampleUnit,
                          static_cast<float>(sample->z) * kGPerSampleUnit};
  double squares = 0;
  for (u32 i = 0; i < std::size(axes); ++i) {
    axes[i].add(values[i]);
    squares += static_cast<double>(values[i]) * values[i];
  }
  ++counts.current;
  running_stats_update(&magnitudes, filter.step(static_cast<float>(std::sqrt(squares))) * kFilterGain);

  const bool closes_window = must_complete_block;
  if (closes_window) {
    must_complete_block = false;
    const u32 samples = counts.close();
    for (u32 i = 0; i < std::size(axes); ++i)
      motion.axes[i] = static_cast<s32>(axes[i].close(samples) * kOneInQ24);
  }
  motion.time = sample->time;
  motion.magnitude = variance(magnitudes);
  {
    const LockGuard guard(motion_lock);
    latest = motion;
  }
  accel_report_motion(motion, {closes_window, counts.total, magnitudes.count});
}

accel_motion accel_latest_motion() {
  const LockGuard guard(motion_lock);
  return latest;
}
void accel_complete_block() { must_complete_block = true; }
void accel_discard_samples() { must_discard_samples = true; }
void accel_reset_magnitude_variance() { magnitudes = {}; }
