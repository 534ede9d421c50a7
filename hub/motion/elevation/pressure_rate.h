// Chooses how often the pressure is measured: less often while the wearer rests.
#pragma once
#include "hub/motion/activity/records.h"

class PressureRate {
 public:
  enum Interval : u32 { kOff = 0, kShort = 40'000, kLong = 1'000'000 };  // in microseconds

  void set_fixed_rate(bool on) { is_fixed_ = on; }  // for chips that do not benefit from a lower rate
  void set_sensor_always_on(bool on) { is_always_on_ = on; }
  void set_enabled(bool on);
  void update(const MotionStateRecord& state);

  Interval interval() const { return interval_; }

 private:
  void select_interval(Interval interval, u64 time);

  Interval interval_ = kOff;
  u64 since_ = 0;  // when the wearer's activity last required the current interval; 0: not known yet
  bool is_fixed_ = false, is_always_on_ = false;
};
