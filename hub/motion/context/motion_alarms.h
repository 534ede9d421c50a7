// Alarms that the host arms with the command SetAlarm, such as for a wearer who has rested for some time.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/core/commands.h"

// The latest period in which a condition was true.
struct QVRConditionWindow {
  void update(bool holds, u64 time);

  bool active = false;
  u64 start = 0, end = 0;
};

class QVRMotionAlarms {
 public:
  static constexpr u32 kTriggerCount = 26;

  void arm(u32 trigger, u64 duration);  // in microseconds
  void clear(u32 trigger);

  // Takes a record of the wearer's activity. Calls `fire` for each alarm that is due, with the alarm's number and how
  // long its condition has been true. Each alarm fires once.
  template <typename Fire>
  void update(const TimedMotionState& record, Fire fire) {
    update_conditions(record);
    for (Trigger& trigger : triggers_) {
      if (record.time <= trigger.since || record.time - trigger.since < trigger.duration) continue;
      trigger.duration = kNever;
      fire(static_cast<u32>(&trigger - triggers_), record.time - trigger.since);
    }
  }

 private:
  static constexpr u64 kNever = ~u64{0};

  void update_conditions(const TimedMotionState& record);
  void reset_user_state();
  bool has_left_vehicle(const QVRConditionWindow& now, u64 min_ride_time) const;

  struct Trigger {
    u64 since = kNever;     // when the condition became true
    u64 duration = kNever;  // how long the condition must be true
  };
  Trigger triggers_[kTriggerCount];
  QVRConditionWindow in_vehicle_, on_foot_, resting_;
  u64 latest_ = 0;  // time of the latest activity record
};
