// Detects that the field exceeds the compass's range.
#pragma once
#include "hub/motion/compass/sensor_range.h"
#include "hub/motion/maths/ring_buffer.h"

enum class Saturation : u8 { none, partial, full };

class SaturationDetector {
 public:
  Saturation update(Vector3 field, const CompassMeasuringRange& range) {
    state_ = range.limits_magnitude ? classify_by_magnitude(vec3Norm(field), range.limit)
                                    : classify_by_axes(field, range.limit);
    return state_;
  }
  bool is_saturated() const { return state_ != Saturation::none; }

 private:
  // Knows no partial saturation, and leaves `votes_` untouched.
  Saturation classify_by_magnitude(float strength, float limit) const {
    constexpr float kHysteresis = 70;
    // The threshold depends on the previous state, so that a field near the limit does not toggle
    // the result. With a limit of 2400, saturation begins at 2350 and ends below 2210.
    const float least = 0.95f * limit + (is_saturated() ? -kHysteresis : kHysteresis);
    return strength >= least ? Saturation::full : Saturation::none;
  }
  // Returns the saturation, which depends on the number of saturated axes in the last three samples.
  Saturation classify_by_axes(Vector3 field, float limit) {
    u8 axes = 0;
    for (u32 i = 0; i < 3; ++i) axes += std::fabs(field[i]) >= limit;
    votes_.push(axes);
    // Until three samples have arrived, the previous state stays.
    if (!votes_.is_full()) return state_;
    const u32 sum = votes_.total();
    // One axis saturated in all three samples gives 3, which is partial; two axes in two samples
    // give 4, which is full.
    return sum == 0 ? Saturation::none : sum <= 3 ? Saturation::partial : Saturation::full;
  }

  Saturation state_ = Saturation::none;
  QVRRingBuffer<u8, 3> votes_;
};
