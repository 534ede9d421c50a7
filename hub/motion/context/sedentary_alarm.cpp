#include "hub/motion/context/sedentary_alarm.h"

#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/log.h"

#define LOG(text, ...) QVR_LOG("[SedentaryTimerTriage], " text __VA_OPT__(, ) __VA_ARGS__)

// Logs the fields of the settings under the names that the host's log tools expect.
#define LOG_FIELDS(event)                                      \
  LOG(event " fWindowUpdatePeriodicity,%u.", kUpdateInterval); \
  LOG(event " fPeriodStartTime,%lld.", period_start_);         \
  LOG(event " fPeriodInterval,%llu.", period_);                \
  LOG(event " fReminderInterval,%llu.", reminder_interval_);   \
  LOG(event " fAutoReschedule,%u.", reschedules_);             \
  LOG(event " fActiveWindowSize,%u.", window_);                \
  LOG(event " fActiveThreshold,%u.", threshold_);              \
  LOG(event " fStepCountThreshold,%u.", steps_needed_);        \
  LOG(event " fPushCountThreshold,%u.", pushes_needed_);       \
  LOG(event " fCurrIsStanding,%u.", is_standing);              \
  LOG(event " fCurrActivityOverride,%u.", workout);            \
  LOG(event " fCurrStepCountDelta,%u.", new_steps_);           \
  LOG(event " fPrevStepCount,%u.", total_steps_.value_or(0));  \
  LOG(event " fPrevAlarmType,%d.", last_alarm_);               \
  LOG(event " fResetWindow,%u.", clears_window_);              \
  LOG(event " fUserCondition,%u.", in_wheelchair)

void QVRSedentaryAlarm::start(const SedentaryAlarmParams& wanted, u64 now) {
  const auto updates = [](u32 seconds) { return seconds * 1000 / kUpdateInterval; };
  period_start_ = static_cast<s64>(now) + wanted.start_offset;
  period_ = wanted.period;
  reminder_interval_ = wanted.reminder_interval;
  reschedules_ = wanted.auto_reschedule;
  window_ = std::min(updates(wanted.window), kMaxWindowLength);
  threshold_ = std::min(updates(wanted.threshold), window_);
  steps_needed_ = wanted.steps;
  pushes_needed_ = wanted.pushes;
  LOG_FIELDS("startTimer");
}

void QVRSedentaryAlarm::stop() {
  QVRSedentaryAlarm stopped;
  stopped.workout = workout;
  stopped.in_wheelchair = in_wheelchair;
  *this = stopped;
  LOG_FIELDS("stopTimer");
}

std::optional<QVRSedentaryAlarmRecord> QVRSedentaryAlarm::update(u32 total_steps, u64 now) {
  count_new_steps(total_steps);
  if (now > std::exchange(latest_, now) + kMaxSampleGapTime / kSecond) reset_user_state();
  if (!is_running()) return {};
  const s64 to_start = period_start_ - static_cast<s64>(now);
  if (clears_window_ && to_start <= 0) {
    reset_user_state();
    clears_window_ = false;
    LOG("period rolling over.");
  }
  update_windows();
  if (to_start > 0) return {};

  Alarm alarm{to_start, now, Alarm::none, false};
  const u32 standing = standing_.total(), steps = steps_.total();
  const u64 elapsed = static_cast<u64>(-to_start);
  if (was_active(standing, steps)) {
    LOG("sedentaryAlarm awarding stand credit.");
    alarm.type = Alarm::stand_credit;
    alarm.wakes = true;
    end_period(now, true);
  } else if (elapsed >= period_) {
    LOG("sedentaryAlarm period expired.");
    alarm.type = Alarm::expired;
    end_period(now, false);
  } else {
    if (elapsed < reminder_interval_) return {};
    if (last_alarm_ != Alarm::reminder_while_idle && last_alarm_ != Alarm::reminder) {
      alarm.type = (standing && !in_wheelchair) || steps ? Alarm::reminder : Alarm::reminder_while_idle;
      alarm.wakes = true;
    }
    LOG("sedentaryAlarm reminder expired, alarm.type,%d,alarm.didWake,%d.", alarm.type, alarm.wakes);
    if (alarm.type == Alarm::none) return {};
  }
  return report_alarm(alarm);
}

void QVRSedentaryAlarm::reset_user_state() {
  standing_.clear();
  steps_.clear();
}

// Computes the number of new steps, at most `kMax`. If the total has decreased, the difference wraps around to a large
// number, so `kMax` steps are assumed. The first total only contains steps from before the timer's start.
void QVRSedentaryAlarm::count_new_steps(u32 total_steps) {
  constexpr u32 kMax = 12;
  new_steps_ = static_cast<u8>(std::min(total_steps - total_steps_.value_or(total_steps), kMax));
  total_steps_ = total_steps;
}

void QVRSedentaryAlarm::update_windows() {
  if (standing_.count() && standing_.count() >= window_) {
    standing_.drop_oldest();
    steps_.drop_oldest();
  }
  standing_.push(is_standing);
  steps_.push(new_steps_);
}

bool QVRSedentaryAlarm::was_active(u32 standing, u32 steps) const {
  if (in_wheelchair) return steps >= pushes_needed_;
  return standing >= threshold_ || steps >= steps_needed_;
}

void QVRSedentaryAlarm::end_period(u64 now, bool reached_goal) {
  clears_window_ = true;
  if (!reschedules_) return;
  period_start_ += static_cast<s64>(period_);
  if (reached_goal)
    LOG("sedentaryAlarm auto-reschedule won triggered for new periodStartTime,%lld,now,%lld.", period_start_,
        now);
  else
    LOG("sedentaryAlarm auto-reschedule expired triggered for new periodStartTime,%lld,now,%lld.",
        period_start_, now);
}

std::optional<QVRSedentaryAlarmRecord> QVRSedentaryAlarm::report_alarm(Alarm alarm) {
  if (alarm.type == last_alarm_ && alarm.type != Alarm::stand_credit) return {};
  last_alarm_ = alarm.type;
  return alarm;
}
