#include "hub/motion/steps/pace_plateau.h"

void QVRPacePlateau::update(float steps, float seconds, float distance) {
  constexpr float kMinDistance = 0.04f, kSlowest = 1.31f;
  if (distance < kMinDistance) {
    if (low_epochs_++ >= 2) reset();
    return;
  }
  low_epochs_ = 0;
  if (state_ == kIdle) state_ = kLearning;
  if (consistent_epochs_ >= 4) return reset();

  const Epoch epoch{seconds, steps, distance, seconds / distance};
  if (epoch.pace > kSlowest) return;
  float mean = 0, squares = 0;
  const float n = static_cast<float>(candidates_.count());
  for (u32 i = 0; i < candidates_.count(); ++i) mean += candidates_.at(i).pace / n;
  for (u32 i = 0; i < candidates_.count(); ++i) {
    const float d = candidates_.at(i).pace - mean;
    squares += d * d;
  }
  const float deviation = candidates_.is_full() ? std::sqrt(squares / n) : tolerance();

  candidates_.push(epoch);
  const Decision verdict = evaluate_candidates(mean, deviation);
  if (verdict == kRestart) {
    reset();
    candidates_.push(epoch);
  }
  if (verdict != kWait) commit();
}

float QVRPacePlateau::tolerance() const { return state_ == kCalibrated ? 0.1f * calibrated_pace_ : 0.1f; }

// Returns whether the pace changes steadily: three consecutive values increase or decrease.
bool QVRPacePlateau::is_monotonic(float x, float y, float z) const {
  const float step = tolerance() / 2;
  return std::fabs(z - y) >= step && std::fabs(y - x) >= step && (y - x) * (z - y) > 0;
}

QVRPacePlateau::Decision QVRPacePlateau::evaluate_candidates(float mean, float deviation) {
  const u32 n = candidates_.count();
  const float allowed = tolerance(), oldest = candidates_.at(0).pace, now = candidates_.newest().pace;
  if (n == 1) {
    ++consistent_epochs_;
    return kWait;
  }
  if (n == 2) return std::fabs(now - oldest) < allowed ? kCommit : kWait;
  if (consistent_epochs_ == 0) return evaluate_trend();

  const float a = candidates_.at(n - 3).pace, b = candidates_.at(n - 2).pace;
  if (deviation < allowed / 4 && std::fabs(now - mean) < allowed / 4) return kCommit;
  if (is_monotonic(a, b, now)) {
    if (consistent_epochs_ == 1) {
      consistent_epochs_ = 2;
      return kWait;
    }
    if (is_monotonic(oldest, b, now) && !is_monotonic(a, calibrated_pace_, now)) return kRestart;
  }
  if (std::fabs(now - calibrated_pace_) < allowed ||
      (consistent_epochs_ == 1 && std::fabs(now - a) < allowed)) {
    consistent_epochs_ = 0;
    return kCommit;
  }
  return evaluate_trend();
}

QVRPacePlateau::Decision QVRPacePlateau::evaluate_trend() {
  const u32 n = candidates_.count();
  const float allowed = tolerance(), oldest = candidates_.at(0).pace;
  const float a = candidates_.at(n - 3).pace, b = candidates_.at(n - 2).pace, now = candidates_.newest().pace;
  const auto are_alike = [&](float x, float y) { return std::fabs(x - y) < allowed; };
  if (!are_alike(now, b)) return count_inconsistent_epoch();
  if (consistent_epochs_ == 0) return kCommit;
  if (consistent_epochs_ == 1) {
    consistent_epochs_ = 2;
    return kWait;
  }
  if (is_monotonic(oldest, a, b) || (are_alike(a, b) && are_alike(a, now)) || state_ == kLearning)
    return kRestart;
  return count_inconsistent_epoch();
}

QVRPacePlateau::Decision QVRPacePlateau::count_inconsistent_epoch() {
  if (++consistent_epochs_ == 4) reset();
  return kWait;
}

void QVRPacePlateau::commit() {
  constexpr float kMin = 0.04f;
  const u32 n = std::min(candidates_.count(), consistent_epochs_ + 1);
  for (u32 i = candidates_.count() - n; i < candidates_.count(); ++i) plateau_.push(candidates_.at(i));

  Epoch sum{};
  for (u32 i = 0; i < plateau_.count(); ++i) {
    sum.seconds += plateau_.at(i).seconds;
    sum.steps += plateau_.at(i).steps;
    sum.distance += plateau_.at(i).distance;
  }
  const float least = kMin * static_cast<float>(plateau_.count());
  const bool is_worth = sum.distance > least && sum.seconds > least && sum.steps > least;
  calibrated_pace_ = is_worth ? sum.seconds / sum.distance : 0;
  calibrated_cadence_ = is_worth ? sum.steps / sum.seconds : 0;
  state_ = kCalibrated;
  consistent_epochs_ = 0;
}

// Ends the current plateau, in which the pace was constant. The learnt pace is kept at first, and discarded by the
// second further call without a new plateau.
void QVRPacePlateau::reset() {
  if (state_ == kIdle) {
    if (low_countdown_-- < 2) calibrated_pace_ = calibrated_cadence_ = 0;
    return;
  }
  consistent_epochs_ = 0;
  plateau_.clear();
  candidates_.clear();
  state_ = kIdle;
  low_countdown_ = 2;
}
