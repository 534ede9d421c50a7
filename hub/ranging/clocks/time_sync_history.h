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

  constexpr TimeSyncHistory(const char* name, const Limits& limits) : name_(name), limits_(limits) {}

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
  // Pairs have the time t in the clock of the target, and s in that of the result.
  bool _interpolateTwoEvents(u64 t1, u64 t2, u64 s1, u64 s2, u64 target, u64 limit, u64& result) const;
  bool _extrapolateOneEvent(u64 t1, u64 s1, u64 target, u64 limit, u64& result, double rate) const;
  bool is_near(u64 first, u64 last, const char* name_of_last, u64 target, u64 limit) const;
  bool add_offset(u64 s1, double rate, u64 distance, u64& result) const;  // may be negative
  bool is_first_complaint() const;

  const char* const name_;  // in the log
  const Limits limits_;
  Pair older_{}, newest_{};
  u32 count_ = 0;
  bool is_log_verbose_ = false;
  mutable bool has_complained_ = false;
};
