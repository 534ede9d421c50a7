// How long something has been in each of its states, and how often it entered them. Any thread may ask.
#pragma once
#include <array>

#include "common/io_status.h"
#include "common/types.h"
#include "kernel/threads/lock.h"

class HMXStateTime {
 public:
  struct State {
    u64 time = 0;  // microseconds
    u32 entries = 0;
  };

  // The host knows most times as 32 bits, which wrap after an hour.
  constexpr explicit HMXStateTime(bool wraps = true) : wraps_(wraps) {}

  State read(u32 state);
  IoStatus report(const char* name, u64 id, const char* group = "BEV Sensors");  // to the host, from now on

  // Forgets all but the current state, which counts as entered now.
  friend void _hmx_state_time_reset(HMXStateTime& times);
  friend void _hmx_state_time_accumulate(HMXStateTime& times, u32 state);  // it is in this one now

 private:
  void add_time();

  const bool wraps_;
  _ksq_lock lock_;  // guards the rest
  u64 last_change_ = 0;
  u32 current_ = 0;
  std::array<State, 2> states_{};  // off, on
};
