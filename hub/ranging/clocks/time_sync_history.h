// Relates two clocks to each other by pairs of times that were read at the same moment.
#pragma once
#include "common/types.h"

class TimeSyncHistory {
 public:
  struct Limits {
    double rate;  // nominal ticks of clock b for each tick of clock a, used while there is only one pair
    // For each clock: how many ticks a time may be away from the known pairs to be converted.
    u64 farthest[2];
    // For each clock; after a longer pause between two pairs, the older pairs are discarded.
    u64 longest_pause[2];
  };

  constexpr TimeSyncHistory(const char* name, const Limits& limits) : name_(name), limits_(limits) {}

  void addTimeSyncEvent(u64 a, u64 b);
  void clear() { count_ = 0; }
  void set_verbose_logging(bool on) { is_log_verbose_ = on; }  // logs every pair

  // These functions return whether the time could be converted. The reason for a failure is logged only once until the
  // next pair.
  bool a_to_b_time(u64 a, u64& b) const { return convert_time(0, a, b); }
  bool b_to_a_time(u64 b, u64& a) const { return convert_time(1, b, a); }

 private:
  struct TimePair {
    u64 times[2];
  };

  void log_time_pairs(u64 a, u64 b) const;
  bool convert_time(u32 from, u64 time, u64& result) const;
  // These functions convert `target` from the clock of `t1` and `t2` to the clock of `s1` and `s2`, and store it in
  // `result`. `t1` and `s1` are the times of both clocks at the same moment, and so are `t2` and `s2`.
  bool _interpolateTwoEvents(u64 t1, u64 t2, u64 s1, u64 s2, u64 target, u64 limit, u64& result) const;
  bool _extrapolateOneEvent(u64 t1, u64 s1, u64 target, u64 limit, u64& result, double rate) const;
  bool check_time_difference(u64 first, u64 last, const char* name_of_last, u64 target, u64 limit) const;
  bool extrapolate(u64 s1, double rate, u64 distance, u64& result) const;  // `distance` may be negative
  bool should_log_error() const;

  const char* const name_;  // name of the history in log messages
  const Limits limits_;
  TimePair older_{}, newest_{};
  u32 count_ = 0;
  bool is_log_verbose_ = false;
  mutable bool has_logged_error_ = false;
};
