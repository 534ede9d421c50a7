// Counts floors: climbs on foot that are as steep as stairs. A remainder of less than a floor is added to the next
// climb.
#pragma once
#include <utility>

#include "hub/motion/elevation/climb_rates.h"
#include "hub/motion/elevation/track.h"

enum ElevationFlag : u16 {  // reasons why a climb was not counted or is uncertain
  kElevationTrackRestarted = 0x0002,
  kEstimatorRestartedWhileInUse = 0x0004,
  kEstimatorRestartedWhileUnused = 0x0008,
  kClimbStartedTooFast = 0x0100,
  kClimbTooLow = 0x0200,
  kTooFewSteps = 0x0400,
  kClimbTooSlow = 0x0800,
  kIsWet = 0x1000,
  kUnreliableSteps = 0x2000,
  kNonWalkingWorkout = 0x4000,
};

class QVRFloorCounter {
 public:
  constexpr explicit QVRFloorCounter(const ElevationHistory& track) : track_(track) {}

  // Must be called every 2.56 seconds, after the elevation track has received the step record of `time`.
  void update(u64 time);
  // The climbs that have begun or ended since the last call of consume_climb_events(), in this order. Both cause motion
  // alarms.
  enum ClimbEvent : u8 { kClimbBegun, kClimbEnded };
  using ClimbEvents = QVRRingBuffer<ClimbEvent, 10>;  // at most two for each time in `times_`
  ClimbEvents consume_climb_events() { return std::exchange(climb_events_, {}); }
  void restart();  // counts the current climb up to now, and starts a new one

  void set_workout(u8 kind, u32 details);
  void set_steps_unreliable(bool on);
  bool has_unreliable_steps() const { return has_unreliable_steps_; }

  u32 floors_up() const { return up_.floors + count_whole_floors(up_.best); }
  u32 floors_down() const { return down_.floors + count_whole_floors(down_.best); }
  s8 climbDirection() const { return direction_; }

  ClimbRateHistory rates;  // how fast the altitude changes, calculated from the air pressure
  u16 flags = 0;           // `ElevationFlag`s, collected since they were last cleared

 private:
  struct DirectionTotals {  // climbs in one direction, up or down
    u32 floors = 0;
    float best = 0;     // largest height of the current climb in metres; 0 below one floor
    float partial = 0;  // metres carried over from earlier climbs; negative if a floor was counted in advance
  };
  static constexpr float kFloorHeight = 3.4f, kFastClimbRate = 1.2f;
  static u32 count_whole_floors(float metres) { return static_cast<u32>(metres / kFloorHeight); }

  bool process(u64 time);
  void update_on_level_ground(float change, u32 steps, u64 time);
  void update_while_climbing(float change, u32 steps, float elevation, u64 time);
  void start(u32 steps, float elevation, s8 direction);
  float evaluate(u32 steps, float elevation);
  void commit(u32 steps, float elevation);
  void add(DirectionTotals& totals, float gain);
  DirectionTotals& current_totals() { return direction_ > 0 ? up_ : down_; }
  void clear_partial_floors() { up_.partial = down_.partial = 0; }

  const ElevationHistory& track_;
  QVRRingBuffer<u64, 5> times_;  // times of step records that still have to be processed
  DirectionTotals up_, down_;
  s8 direction_ = 0;
  bool was_quick_ = false;
  u32 start_steps_ = 0;
  float start_elevation_ = 0;
  s32 climb_windows_ = 0, stalled_windows_ = 0, level_windows_ = 0;
  ClimbEvents climb_events_;

  bool is_non_walking_workout_ = false, has_unreliable_steps_ = false;
  u32 workout_windows_ = 0;  // number of windows since the start of a workout in which floors do not count
  u8 doubtful_windows_ = 0;
};
