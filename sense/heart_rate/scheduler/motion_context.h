// The wearer's activity as reported by the always-on processor: the motion state and an activity counter.
#pragma once
#include "common/value_ring.h"
#include "sense/accelerometer/motion_events.h"

#pragma pack(push, 1)
// Values by which the host replaces the processor's values.
struct MotionOverride {
  u64 last_event;  // time of the latest motion state, in ticks; 0: there was none
  u32 state;
  u8 is_on;
};
struct ActivityCounterOverride {
  u16 value;
  u8 is_on;
};
#pragma pack(pop)

class MotionContext {
 public:
  MotionOverride state_override{};
  ActivityCounterOverride activity_counter_override{};

  void push(const MotionEvent& event);
  // These functions return values for the latest half minute. seconds_in_motion_states() returns the time spent in a
  // group of motion states: in the states 3 (walking) and 7 (exercising) or, if `second_group` is set, in the states 1
  // and 3.
  float seconds_in_motion_states(bool second_group) const { return seconds_[second_group]; }
  u16 activity_count_in_half_minute() const { return activity_count_in_half_minute_; }

 private:
  void update_activity_counter(u32 value);
  void update_state(const MotionEvent& event);

  ValueRing<u32, 13> counters_;
  u16 activity_count_in_half_minute_ = 0;
  struct MotionStateInterval {
    float seconds;
    u8 bits;
  };
  ValueRing<MotionStateInterval, 16> intervals_;
  float seconds_[2] = {};
};
