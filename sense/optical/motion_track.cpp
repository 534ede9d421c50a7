#include "sense/optical/motion_track.h"

#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/motion.h"

namespace {
s32 interpolate(s32 before, s32 after, s64 elapsed, s64 interval) {
  return before + static_cast<s32>((s64{after} - before) * elapsed / interval);
}

void copy_axes(MotionSample* motion, const accel_sample& sample) {
  motion->x = sample.x;
  motion->y = sample.y;
  motion->z = sample.z;
}
}  // namespace

// All algorithms that receive a frame request the movement at the frame's time stamp, so the latest result is cached.
MotionLookupResult motion_at(u64 time, MotionSample* motion) {
  static accel_sample cached;
  if (cached.flags && cached.time == time) {
    copy_axes(motion, cached);
    return MotionLookupResult::available;
  }
  const auto [before, after] = accel_svc_samples_around(time);
  if (!before.flags) return MotionLookupResult::missing;
  if (before.time == time) {
    copy_axes(motion, before);
    return MotionLookupResult::available;
  }
  if (!after.flags) {
    copy_axes(motion, before);
    return MotionLookupResult::pending;
  }
  const s64 distance = static_cast<s64>(after.time - before.time),
            passed = static_cast<s64>(time - before.time);
  motion->x = interpolate(before.x, after.x, passed, distance);
  motion->y = interpolate(before.y, after.y, passed, distance);
  motion->z = interpolate(before.z, after.z, passed, distance);
  cached = {.time = time, .flags = before.flags, .x = motion->x, .y = motion->y, .z = motion->z};
  return MotionLookupResult::available;
}

void motion_update_statistics(const FrameContext& context) {
  if (context.outcome & kOutcomeUpdatesMotionVariances) accel_complete_block();
  if (context.outcome & kOutcomeResetsMagnitudeVariance) accel_reset_magnitude_variance();
}
