#include "sense/touch/raw/glass/drift.h"

#include <algorithm>
#include <utility>

void DriftCompensation::reset() {
  record = {};
  for (DriftRecord::Image& image : record.images) image.period = kLimitsWhileUntouched.period;
}

void DriftCompensation::add_initial_frame(u32 now, DriftRecord::Image& image, std::span<s16> values) {
  for (std::size_t i = 0; i < values.size(); ++i)
    image.sums[i] = (image.frames ? image.sums[i] : 0) + std::exchange(values[i], s16{0});
  ++image.frames;
  image.last_time = now;
}

bool DriftCompensation::subtract_drift(Image image_index, u32 now, const TrackingLimits* limits,
                                       std::span<s16> values) {
  DriftRecord::Image& image = record.images[image_index];
  if (limits) image.period = limits->period;
  if (image.frames < kInitialFrameCount) {
    add_initial_frame(now, image, values);
    return false;
  }
  for (std::size_t i = 0; i < values.size(); ++i)
    values[i] = static_cast<s16>(values[i] - image.sums[i] / kInitialFrameCount);
  if (!limits || static_cast<s32>(now - image.last_time) < static_cast<s32>(image.period)) return false;
  const s32 step = limits->steps[image_index];
  for (std::size_t i = 0; i < values.size(); ++i)
    image.sums[i] += kInitialFrameCount * std::clamp<s32>(values[i], -step, step);
  image.last_time += image.period;
  if (now - image.last_time >= image.period) image.last_time = now;
  return true;
}

void apply_gains(std::span<const u16> gains, std::span<s16> values) {
  constexpr s32 kUnit = 4096;
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = static_cast<s16>(gains[i] * values[i] / kUnit);
}
