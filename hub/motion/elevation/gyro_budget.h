// Decides when the gyroscope may run for clients that can do without it: while the wearer begins to walk, but no
// longer than two hours a day. During a long walk, it is switched off again, because further measurements are not
// needed.
#pragma once
#include <optional>
#include <utility>

#include "hub/motion/core/state_machine.h"

class GyroBudget {
 public:
  enum State : u8 { kOff, kPausedWhileWalking, kOn };
  struct GyroRun {  // a past run of the gyroscope; durations are in seconds
    u64 end;
    float total, duration;
    bool has_exceeded_limit;
    u32 number;  // number of this run since the start of the day
  };

  // Must be called with each step record. The budget does not switch the gyroscope on while it already runs for other
  // clients.
  void update(bool walks, bool runs_for_others, u64 now);
  State state() const { return static_cast<State>(machine_.state()); }
  std::optional<GyroRun> pop_finished_run() { return std::exchange(ended_, {}); }

 private:
  enum Event : u8 { kStartedWalking, kStoppedWalking, kContinuedWalking, kLimitReached };
  struct NoArgument {};
  using StateMachine = QVRStateMachine<GyroBudget, NoArgument>;
  static const StateMachine::Transition kTransitions[5];

  void turn_on_gyro(const NoArgument&);
  void turn_off_gyro(const NoArgument&);
  void pause_while_walking(const NoArgument&);
  void end_pause(const NoArgument&);
  void stop_at_limit(const NoArgument&);
  void end_run(bool has_exceeded_limit);
  float current_run_seconds() const { return static_cast<float>(run_time_) * 1e-6f; }

  void start_new_day(u64 now);
  u32 count_walked_epochs(u32 epochs) const;  // returns in how many of the last epochs the wearer walked
  void clear_history() { history_[0] = history_[1] = 0; }

  StateMachine machine_{kTransitions};
  u64 history_[2]{};  // a bit for each epoch; the lowest bit of the first word is the newest epoch
  u64 now_ = 0, last_epoch_ = 0, day_start_ = 0;
  u64 run_time_ = 0;  // duration of the current run until `last_epoch_`, in microseconds
  float day_seconds_ = 0;
  bool is_exhausted_ = false;
  u32 runs_ = 0, walked_while_on_ = 0;
  std::optional<GyroRun> ended_;
};
