// The stand reminder. In each period that the host defines, the wearer earns a credit by standing or walking enough
// within a sliding window. If there is no credit yet, a reminder is sent after some time, and finally a report that the
// period has expired.
#pragma once
#include <optional>

#include "common/types.h"
#include "hub/motion/maths/ring_buffer.h"

// Starts the stand reminder, or changes its settings; a `period` of 0 stops it. After a reminder, no other reminder
// follows before a report of another type or a stop. A host that starts each period itself should therefore stop the
// stand reminder first.
struct [[gnu::packed]] SedentaryAlarmParams {
  static constexpr u8 kCommandCode = 13;
  u8 code = kCommandCode;
  s16 start_offset;               // in seconds from now
  u16 period, reminder_interval;  // in seconds
  // Whether the next period begins when this one ends. Otherwise, a credit does not end the period: a reminder can
  // still follow, and further credits are reported until the host stops the stand reminder.
  u8 auto_reschedule;
  u16 window, threshold;  // in seconds
  u8 steps, pushes;
};

struct QVRSedentaryAlarmRecord {
  enum Type : u32 { reminder_while_idle = 0, expired = 1, stand_credit = 2, reminder = 3, none = 6 };

  s64 time_to_period_start;  // in seconds, like all times here
  u64 now;
  Type type;
  bool wakes;
};

class QVRSedentaryAlarm {
 public:
  using Alarm = QVRSedentaryAlarmRecord;

  void start(const SedentaryAlarmParams& wanted, u64 now);
  void stop();
  bool is_running() const { return period_; }

  // Must be called every 2.56 seconds. Returns a record if there is something to report.
  std::optional<Alarm> update(u32 total_steps, u64 now);

  bool is_standing = false;
  u8 workout = 0;  // the workout that the host has started; during a workout, any activity counts as standing
  u8 in_wheelchair = 0;  // if not 0, pushes of the wheels count, and standing is not required

 private:
  static constexpr u32 kUpdateInterval = 2560;  // in milliseconds
  // Longest window that the host can set, in updates: about five minutes. Only the last 71 updates, about three
  // minutes, are stored and evaluated.
  static constexpr u32 kMaxWindowLength = 118;
  using Window = QVRRingBuffer<u8, 71>;

  void reset_user_state();
  void count_new_steps(u32 total_steps);
  void update_windows();
  void end_period(u64 now, bool reached_goal);
  bool was_active(u32 standing, u32 steps) const;
  std::optional<Alarm> report_alarm(Alarm alarm);

  s64 period_start_ = 0;
  u64 period_ = 0, reminder_interval_ = 0;
  bool reschedules_ = false, clears_window_ = false;
  // Number of updates in the window, and how many of them must show standing for a credit.
  u32 window_ = 0, threshold_ = 0;
  u8 steps_needed_ = 0, pushes_needed_ = 0;
  u8 new_steps_ = 0;
  std::optional<u32> total_steps_;  // at the latest update
  Alarm::Type last_alarm_ = Alarm::none;
  u64 latest_ = 0;  // time of the latest update
  Window standing_, steps_;
};
