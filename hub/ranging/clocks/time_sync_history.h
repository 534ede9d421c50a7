// How two clocks went lately: pairs of times at which both were read together.
#pragma once
#include "common/types.h"

class TimeSyncHistory {
 public:
  struct Limits {
    double rate;           // ticks of clock b for each of clock a, while there is a single pair
    u64 farthest[2];       // from a pair that a time may be converted, in each clock
    u64 longest_pause[2];  // after which older pairs are forgotten
  };

  explicit constexpr TimeSyncHistory(const Limits& limits) : limits_(limits) {}

  void addTimeSyncEvent(u64 a, u64 b);
  void clear() { count_ = 0; }
  void set_log_verbose(bool on) { is_log_verbose_ = on; }  // tells of every pair

  // Whether it could be converted. The log tells once why not, until there is another pair.
  bool a_to_b_time(u64 a, u64& b) const { return convert(0, a, b); }
  bool b_to_a_time(u64 b, u64& a) const { return convert(1, b, a); }

 private:
  struct Pair {
    u64 times[2];
  };

  void log_pairs(u64 a, u64 b) const;
  bool convert(u32 from, u64 time, u64& result) const;
  bool is_near(u32 from, u64 time, const Pair& first) const;
  bool is_first_complaint() const;

  const Limits limits_;
  Pair older_{}, newest_{};
  u32 count_ = 0;
  bool is_log_verbose_ = false;
  mutable bool has_complained_ = false;
};
