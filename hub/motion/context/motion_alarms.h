// Alarms that the host arms by number: each names something that the wearer does, and for how long without a break.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/core/commands.h"

// The latest stretch of time in which something held.
struct QVRConditionWindow {
  void update(bool holds, u64 time);

  bool active = false;
  u64 start = 0, end = 0;
};

class QVRMotionAlarms {
 public:
  static constexpr u32 kTriggers = 26;

  void arm(u32 trigger, u64 duration);  // microseconds
  void clear(u32 trigger);

  // Calls `fire` with the number of each alarm that is due, and for how long its condition has held. Each fires once.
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
  void forget_wearer();
  bool got_off(const QVRConditionWindow& now, u64 shortest_ride) const;

  struct Trigger {
    u64 since = kNever;     // when its condition began to hold
    u64 duration = kNever;  // for how long it must
  };
  Trigger triggers_[kTriggers];
  QVRConditionWindow riding_, on_foot_, resting_;
  u64 latest_ = 0;  // record
};
