// The rate of a counter. Conversions round down, and need no division if the rate is a whole number of MHz.
#pragma once
#include "common/types.h"

class TickRate {
 public:
  constexpr TickRate() = default;
  constexpr explicit TickRate(u32 frequency)
      : per_microsecond_(frequency % kMicrosecondsPerSecond ? 0 : frequency / kMicrosecondsPerSecond),
        reciprocal_(per_microsecond_ > 1 ? ~u64{0} / per_microsecond_ + 1 : 0),
        frequency_(frequency) {}

  constexpr u32 frequency() const { return frequency_; }
  constexpr u64 ticks_per_microsecond() const { return per_microsecond_; }  // 0 if it is not a whole number

  // Exact up to 2^64 / ticks_per_microsecond() ticks, which are centuries.
  constexpr u64 to_microseconds(u64 ticks) const {
    if (reciprocal_) [[likely]]
      return static_cast<u64>(static_cast<unsigned __int128>(ticks) * reciprocal_ >> 64);
    return frequency_ ? scale(ticks, kMicrosecondsPerSecond, frequency_) : 0;
  }
  constexpr u64 to_ticks(u64 microseconds) const {
    if (per_microsecond_) [[likely]]
      return microseconds * per_microsecond_;
    return scale(microseconds, frequency_, kMicrosecondsPerSecond);
  }

  // These conversions round up.
  constexpr u64 to_microseconds_rounded_up(u64 ticks) const {
    const u64 microseconds = to_microseconds(ticks);
    return microseconds + (to_ticks(microseconds) < ticks);
  }
  constexpr u64 to_ticks_rounded_up(u64 microseconds) const {
    const u64 ticks = to_ticks(microseconds);
    return ticks + (to_microseconds(ticks) < microseconds);
  }

 private:
  static constexpr u64 kMicrosecondsPerSecond = 1'000'000;

  // Returns value * numerator / denominator without an overflow of the product.
  static constexpr u64 scale(u64 value, u64 numerator, u64 denominator) {
    return value / denominator * numerator + value % denominator * numerator / denominator;
  }

  u64 per_microsecond_ = 0;
  u64 reciprocal_ = 0;  // 2^64 / per_microsecond_, rounded up
  u32 frequency_ = 0;
};
