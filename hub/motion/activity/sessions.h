// Detects that the wearer has probably begun a workout, before the wearer starts one on the watch.
#pragma once
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/maths/ring_buffer.h"

struct SessionReport {
  u32 code = 0;
  u64 start = 0, time = 0;  // in microseconds; `time` is the time of the report
};

struct ActivityEpoch {
  u64 time;
  u32 code;
};
using ActivityHistory = QVRRingBuffer<ActivityEpoch, 35>;

// Detects a workout when enough of the last epochs had the workout's activity.
class QVRActivityStartDetector {
 public:
  struct Rule {
    u32 code;
    u32 window;      // number of epochs that are examined
    u32 min_epochs;  // number of these epochs that must have the activity `code`
    s64 repeatEpochs;
    u64 lookback;  // how much earlier than the first of these epochs the workout began
  };
  constexpr explicit QVRActivityStartDetector(const Rule& rule) : rule_(rule) {}

  u64 scan(const ActivityHistory& history) const;
  void update(const ActivityHistory& history) { set_start_time(scan(history)); }
  // Like `update(history)`, with another sign of a workout: `earliest_hint` is the time at which it has probably begun,
  // or 0 without such a sign. The earlier start counts.
  void update(const ActivityHistory& history, u64 earliest_hint);
  bool report(SessionReport& last);  // returns whether there is a new report
  u64 start() const { return start_; }

 private:
  void set_start_time(u64 time);

  const Rule& rule_;
  u64 start_ = 0;
  s64 repeats_ = 0;
};

// Distance and duration of walking in each interval of 10.24 seconds.
struct PaceHistory {
  using Ring = QVRRingBuffer<u16, 128>;

  Ring distance;  // in decimetres
  Ring active;    // in hundredths of a second
  bool is_active = false;
};

// Detects a workout on foot: the wearer walked fast enough for long enough.
class QVRPaceSessionDetector {
 public:
  struct Rule {
    u16 windowSeconds = 0, activeSeconds = 0;
    float minSpeedMph = 0;

    bool is_valid() const { return windowSeconds && activeSeconds && minSpeedMph > 0; }
  };
  constexpr QVRPaceSessionDetector(u32 code, const Rule& rule) : code_(code), rule_(rule) {}

  void configure(const Rule& rule);
  void update(u64 time, const PaceHistory& pace);
  bool report(bool active, SessionReport& last);
  void clear() {
    start_ = 0;
    repeats_ = 0;
  }
  u64 start() const { return start_; }

 private:
  const u32 code_;
  Rule rule_;
  u64 start_ = 0, repeats_ = 0;
};

class ActivitySessions {
 public:
  // Adds an epoch. `has_walking_posture` says whether the arm was held as in a walk.
  void add(const ActivityEpoch& epoch, bool has_walking_posture, const PaceHistory& pace, u64 now);
  void add_pace(u64 time, const PaceHistory& pace);
  void configure(const QVRPaceSessionDetector::Rule& rule) { paced_.configure(rule); }
  void clear_pace_history();
  void clear_epochs();  // also discards the report, which is based on the epochs

  const SessionReport& report() const { return report_; }

 private:
  void update_exercise_hint(u64 posture_time);
  void update_report(bool is_active, u64 now);

  static const QVRActivityStartDetector::Rule kRunningStartRule, kCyclingStartRule, kExerciseStartRule;

  ActivityHistory history_;
  // Times of the epochs in which the arm was held as in a walk; 0 for other epochs.
  QVRRingBuffer<u64, 46> postures_;
  u64 exercise_hint_ = 0;
  QVRActivityStartDetector running_{kRunningStartRule}, cycling_{kCyclingStartRule},
      exercise_{kExerciseStartRule};
  QVRPaceSessionDetector long_walk_{kWalking, {840, 720, 2.0f}}, brisk_walk_{kWalking, {540, 420, 2.7f}};
  QVRPaceSessionDetector paced_{kWorkoutWalk, {}};
  SessionReport report_;
};
