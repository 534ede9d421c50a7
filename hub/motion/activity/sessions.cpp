#include "hub/motion/activity/sessions.h"

#include "common/durations.h"

constexpr s64 kNoRepeat = 65'535;
constinit const QVRActivityStartDetector::Rule ActivitySessions::kRunningStartRule = {kRunning, 11, 11,
                                                                                      kNoRepeat, 0};
constinit const QVRActivityStartDetector::Rule ActivitySessions::kCyclingStartRule = {kCycling, 12, 6, 23,
                                                                                      17'000'000};
constinit const QVRActivityStartDetector::Rule ActivitySessions::kExerciseStartRule = {kExercise, 35, 29,
                                                                                       kNoRepeat, 0};

u64 QVRActivityStartDetector::scan(const ActivityHistory& history) const {
  u32 count = 0;
  u64 first = ~u64{0};
  for (u32 i = history.count() - std::min(history.count(), rule_.window); i < history.count(); ++i) {
    if (history.at(i).code != rule_.code) continue;
    ++count;
    first = std::min(first, history.at(i).time);
  }
  return count >= rule_.min_epochs ? first : 0;
}

void QVRActivityStartDetector::update(const ActivityHistory& history, u64 earliest_hint) {
  const u64 time = scan(history);
  set_start_time(!earliest_hint || (time && time < earliest_hint) ? time : earliest_hint);
}

void QVRActivityStartDetector::set_start_time(u64 time) {
  if (!time) {
    start_ = 0;
    repeats_ = 0;
  } else if (!start_) {
    // The earliest start is 1, since 0 means that there is no start.
    start_ = time > rule_.lookback ? time - rule_.lookback : 1;
  }
}

bool QVRActivityStartDetector::report(SessionReport& last) {
  if (start_ == last.start && rule_.repeatEpochs >= 0 && ++repeats_ < rule_.repeatEpochs) return false;
  repeats_ = 0;
  last.start = start_;
  last.code = rule_.code;
  return true;
}

void QVRPaceSessionDetector::configure(const Rule& rule) {
  rule_ = rule;
  if (!rule.is_valid()) clear();
}

void QVRPaceSessionDetector::update(u64 time, const PaceHistory& pace) {
  // `kInterval` is the length of an interval in seconds, and `kMetresPerSecond` is one mile an hour.
  constexpr float kInterval = 10.24f, kMetresPerSecond = 0.447039f;
  if (!rule_.is_valid()) return;
  const u32 entries = static_cast<u32>(rule_.windowSeconds / kInterval + 1);
  const auto newest = [&](const PaceHistory::Ring& ring) {
    u32 sum = 0;
    for (u32 i = ring.count() - std::min(ring.count(), entries); i < ring.count(); ++i) sum += ring.at(i);
    return sum;
  };
  const u32 distance = newest(pace.distance), active = newest(pace.active);
  const bool is_fast = rule_.minSpeedMph * kMetresPerSecond * static_cast<float>(10 * active) <=
                       static_cast<float>(100 * distance);
  if (!distance || !active || active < 100u * rule_.activeSeconds || !is_fast)
    start_ = 0;
  else if (!start_)
    start_ = time - rule_.activeSeconds * kSecond;
}

bool QVRPaceSessionDetector::report(bool active, SessionReport& last) {
  constexpr float kEpoch = 2.56f;
  if (active && start_ == last.start && ++repeats_ < static_cast<u64>(rule_.activeSeconds / kEpoch))
    return false;
  repeats_ = 0;
  if (!active) return false;
  last.start = start_;
  last.code = code_;
  return true;
}

void ActivitySessions::add(const ActivityEpoch& epoch, bool has_walking_posture, const PaceHistory& pace,
                           u64 now) {
  history_.push(epoch);
  update_exercise_hint(has_walking_posture ? epoch.time : 0);
  exercise_.update(history_, exercise_hint_);
  running_.update(history_);
  cycling_.update(history_);
  update_report(pace.is_active, now);
}

// Detects an exercise from the posture of the wearer's arm. If the arm was held as in a walk in most epochs of the last
// two minutes, the exercise began with the first epoch in which it was held like that.
void ActivitySessions::update_exercise_hint(u64 posture_time) {
  constexpr u32 kMax = 43;
  postures_.push(posture_time);
  u32 count = 0;
  u64 oldest = 0;
  for (u32 i = 0; i < postures_.count(); ++i) {
    const u64 time = postures_.at(i);
    if (!time) continue;
    ++count;
    if (!oldest) oldest = time;
  }
  if (count <= kMax)
    exercise_hint_ = 0;
  else if (!exercise_hint_)
    exercise_hint_ = oldest;
}

void ActivitySessions::update_report(bool is_active, u64 now) {
  bool is_new = false;
  if (running_.start()) {
    is_new = running_.report(report_);
  } else if (cycling_.start()) {
    is_new = cycling_.report(report_);
  } else if (long_walk_.start()) {
    is_new = long_walk_.report(is_active, report_);
  } else if (brisk_walk_.start()) {
    is_new = brisk_walk_.report(is_active, report_);
  } else if (paced_.start()) {
    is_new = paced_.report(is_active, report_);
  } else if (exercise_.start()) {
    is_new = exercise_.report(report_);
  } else {
    report_ = {};
    clear_pace_history();
  }
  if (is_new) report_.time = now;
}

void ActivitySessions::add_pace(u64 time, const PaceHistory& pace) {
  for (QVRPaceSessionDetector* walk : {&long_walk_, &brisk_walk_, &paced_}) walk->update(time, pace);
}

void ActivitySessions::clear_epochs() {
  history_.clear();
  postures_.clear();
  report_ = {};
}

void ActivitySessions::clear_pace_history() {
  for (QVRPaceSessionDetector* walk : {&long_walk_, &brisk_walk_, &paced_}) walk->clear();
}
