// Measures how long a device was in each of its states, and how often it entered them. The times can be read from any
// thread.
#pragma once
#include <array>

#include "common/io_status.h"
#include "common/types.h"
#include "kernel/scheduler/lock.h"

class HMXStateTime {
 public:
  struct State {
    u64 time = 0;  // in microseconds
    u32 entries = 0;
  };

  // `wraps`: the times wrap around like a number of 32 bits, after about an hour, because the host gets most of them in
  // this size.
  constexpr explicit HMXStateTime(bool wraps = true) : wraps_(wraps) {}

  State read(u32 state);
  // Lets the host read the times and the numbers of entries (kernel/host/io_reporting.h).
  IoStatus report(const char* name, u64 id, const char* group = "BEV Sensors");

  // Resets all times and counters; the current state counts as entered now.
  friend void _hmx_state_time_reset(HMXStateTime& times);
  friend void _hmx_state_time_accumulate(HMXStateTime& times, u32 state);  // the state has changed to `state`

 private:
  void add_elapsed_time();

  const bool wraps_;
  _ksq_lock lock_;  // protects all members
  u64 last_change_ = 0;
  u32 current_ = 0;
  std::array<State, 2> states_{};  // times for the states off and on
};
