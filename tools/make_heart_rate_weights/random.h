// Random numbers for each of 16 people.
#pragma once
#include <cmath>
#include <utility>

#include "tools/make_heart_rate_weights/lanes.h"

class Random {
 public:
  explicit Random(u32 seed) {
    for (u32 i = 0; i < kLaneCount; ++i) {
      a_[i] = seed;
      b_[i] = i;
    }
    for (u32 i = 0; i < 12; ++i) bits();
  }

  Lanes uniform(float low, float high) {
    return low + (high - low) / (1 << 24) * __builtin_convertvector(bits() >> 8, Lanes);
  }
  // The logarithm of the result is evenly distributed.
  Lanes magnitude(float low, float high) {
    return exponential(uniform(__builtin_logf(low), __builtin_logf(high)));
  }
  Lanes normal() {
    const Lanes radius = square_root(-2 * logarithm(uniform(1e-7f, 1)));
    return radius * cosine(uniform(0, 1));
  }
  // Returns a mask.
  LaneIntegers mask_with_probability(float probability) { return uniform(0, 1) < probability; }

 private:
  LaneBits bits() {
    const LaneBits result = a_ + b_ + ++counter_;
    a_ = b_ ^ b_ >> 9;
    b_ = c_ + (c_ << 3);
    c_ = (c_ << 21 | c_ >> 11) + result;
    return result;
  }

  LaneBits a_ = {}, b_ = {}, c_ = {};
  u32 counter_ = 0;
};

// A smooth random curve with the standard deviation 1, which turns about every `period` steps.
class RandomCurve {
 public:
  RandomCurve(Random& random, float period)
      : random_(random),
        speed_(1 / period),
        phase_(random.uniform(0, 1)[0]),
        last_(random.normal()),
        next_(random.normal()) {}
  Lanes step() {
    phase_ += speed_;
    while (phase_ >= 1) {
      --phase_;
      last_ = std::exchange(next_, random_.normal());
    }
    const float share = phase_ * phase_ * (3 - 2 * phase_);
    return (last_ + (next_ - last_) * share) / std::sqrt((1 - share) * (1 - share) + share * share);
  }

 private:
  Random& random_;
  float speed_, phase_;
  Lanes last_, next_;
};
