#include "hub/motion/elevation/gyro_budget.h"

#include <algorithm>
#include <bit>

#include "common/durations.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/log.h"

constexpr GyroBudget::StateMachine::Transition GyroBudget::kTransitions[] = {
    {kOff, kStartedWalking, kOn, nullptr, &GyroBudget::turn_on_gyro},
    {kOn, kStoppedWalking, kOff, nullptr, &GyroBudget::turn_off_gyro},
    {kOn, kContinuedWalking, kPausedWhileWalking, nullptr, &GyroBudget::pause_while_walking},
    {kPausedWhileWalking, kStoppedWalking, kOff, nullptr, &GyroBudget::end_pause},
    {kOn, kLimitReached, kOff, nullptr, &GyroBudget::stop_at_limit},
};

void GyroBudget::update(bool walks, bool runs_for_others, u64 now) {
  constexpr float kDaily = 7200;
  constexpr u32 kFew = 5, kMany = 23, kAll = 128;  // in epochs of 2.56 s
  now_ = now;
  // A longer time between two epochs means that the sensors were suspended.
  const u64 passed = std::min(now - last_epoch_, kMaxSampleGapTime);
  history_[1] = history_[1] << 1 | history_[0] >> 63;
  history_[0] = history_[0] << 1 | walks;
  start_new_day(now);
  if (state() == kOn) {
    walked_while_on_ += walks;
    day_seconds_ += static_cast<float>(passed) * 1e-6f;
    if (day_seconds_ >= kDaily)
      machine_.handleEvent(*this, kLimitReached);
    else if (!count_walked_epochs(kMany))
      machine_.handleEvent(*this, kStoppedWalking);
    else if (count_walked_epochs(kAll) >= 100)
      machine_.handleEvent(*this, kContinuedWalking);
  } else if (state() == kPausedWhileWalking) {
    if (!count_walked_epochs(kMany)) machine_.handleEvent(*this, kStoppedWalking);
  } else if (count_walked_epochs(kFew) >= 3 && !runs_for_others && !is_exhausted_) {
    machine_.handleEvent(*this, kStartedWalking);
  }
  last_epoch_ = now;
  run_time_ += passed;
}

void GyroBudget::start_new_day(u64 now) {
  constexpr u64 kDay = 24 * kHour;
  if (!day_start_) day_start_ = now;
  if (now - day_start_ < kDay) return;
  QVR_LOG("PGE, reset daily budget, total gyro time, %f, timestamp, %llu", day_seconds_, now);
  day_start_ = now;
  runs_ = 0;
  day_seconds_ = 0;
  is_exhausted_ = false;
}

u32 GyroBudget::count_walked_epochs(u32 epochs) const {
  if (epochs > 64) return static_cast<u32>(std::popcount(history_[0]) + std::popcount(history_[1]));
  return static_cast<u32>(std::popcount(history_[0] << (64 - epochs)));
}

void GyroBudget::turn_on_gyro(const NoArgument&) {
  QVR_LOG("PGE, turn gyro on, timestamp, %llu", last_epoch_);
  run_time_ = 0;
}

void GyroBudget::turn_off_gyro(const NoArgument&) {
  QVR_LOG("PGE, turn gyro off, current session cost seconds, %f, total cost seconds, %f, timestamp, %llu",
          current_run_seconds(), day_seconds_, last_epoch_);
  end_run(false);
}

void GyroBudget::pause_while_walking(const NoArgument&) {
  QVR_LOG(
      "PGE, turn gyro off, walking continuously for epochs, %u, current session cost seconds, %f, total cost "
      "seconds, %f, timestamp, %llu",
      walked_while_on_, current_run_seconds(), day_seconds_, last_epoch_);
  end_run(false);
}

void GyroBudget::end_pause(const NoArgument&) {
  QVR_LOG("PGE, turn gyro off from coasting, total cost seconds, %f, timestamp, %llu", day_seconds_,
          last_epoch_);
  clear_history();
}

void GyroBudget::stop_at_limit(const NoArgument&) {
  constexpr u64 kEpoch = 2'560'000;
  QVR_LOG("PGE, time limit exceeded, turn gyro off, total gyro time seconds, %f, timestamp, %llu",
          day_seconds_, last_epoch_ + kEpoch);
  end_run(true);
  is_exhausted_ = true;
}

void GyroBudget::end_run(bool has_exceeded_limit) {
  ended_ = {now_, day_seconds_, current_run_seconds(), has_exceeded_limit, ++runs_};
  clear_history();
  walked_while_on_ = 0;
}
