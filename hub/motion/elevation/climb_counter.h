// Measures the total height that the wearer has climbed on foot. Small variations and rides in a lift do not count.
#pragma once
#include "hub/motion/elevation/track.h"

class QVRClimbCounter {
 public:
  constexpr explicit QVRClimbCounter(const ElevationHistory& track) : track_(track) {}

  void update(u64 time);       // must be called every 2.56 seconds, after the elevation track was updated
  void restart_measurement();  // the next update starts a new measurement

  u32 climbedTotal() const { return climbed_total_; }  // in centimetres
  u32 climbRate() const { return climb_rate_; }        // in centimetres a second

 private:
  struct Sample {
    float elevation = 0, filtered = 0;
    u32 steps = 0;
    u64 time = 0;
  };

  bool process(u64 time);
  void begin(const Sample& now);
  void update_direction(const Sample& now);
  void update_descent(float elevation);
  void update_walk(const Sample& now, u64 period_start);
  void count_climb(const Sample& now);
  void count_pending_climb();
  void set_filtered_elevation(float elevation) { filtered_ = elevation; }
  void add(float metres) { climbed_total_ += static_cast<u32>(metres * 100); }

  const ElevationHistory& track_;
  QVRRingBuffer<u64, 5> times_;
  u32 climbed_total_ = 0, climb_rate_ = 0;

  float filtered_ = 0;
  // State at the previous update, at the start of the climb, and at the last update with steps.
  Sample previous_, start_, walk_;
  float last_climb_ = 0;  // highest point of the last climb
  s32 direction_ = 0, fall_run_ = 0;
  bool walks_ = true, rises_ = false, has_begun_ = false;
  float pending_ = 0;
  s32 pending_windows_ = 0;
};
