// Detects breaks in the kinds of workouts that are often interrupted (see StepProfile::has_frequent_breaks()). After a
// break, a new sequence of steps begins.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/core/state_machine.h"

class QuietWindows : public QVRSpectrumConsumer {
 public:
  explicit QuietWindows(const QVRMotionFrontEnd& front_end) : front_end_(front_end) {}

  bool wantsRate(u32 rateHz) const override { return rateHz == 100; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  void start(u64 time);
  void stop();
  bool is_quiet(u64 time, u32 steps, u32 pending);  // must be called once for each epoch of 1.28 s
  u8 state() const { return machine_.state(); }

 private:
  struct Epoch {
    u32 steps, pending;
    float level;  // strength of the movement, squared
    bool quiet;
    u64 time;
  };
  using StateMachine = QVRStateMachine<QuietWindows, Epoch>;
  static const std::array<StateMachine::Transition, 15> kTransitions;

  void restart(u64 time);
  float min_variance() const;
  bool has_settled(const Epoch& epoch) const { return last_time_ + 2'200'000 < epoch.time; }
  bool is_still(const Epoch& epoch) const { return epoch.quiet; }
  bool is_moving(const Epoch& epoch) const { return epoch.steps < 2 && !epoch.quiet && epoch.level > 2.25f; }
  bool has_pending_steps(const Epoch& e) const { return e.steps == 0 && e.pending >= 2 && e.level > 324; }
  bool has_steps(const Epoch& epoch) const { return epoch.steps > 0; }
  bool is_weak(const Epoch& epoch) const { return epoch.steps == 0 && epoch.level < 2.25f; }
  bool has_pause_timed_out(const Epoch& epoch) const { return epoch.steps == 0 && epochs_without_steps_ > 5; }
  bool has_no_steps(const Epoch& epoch) const { return epoch.steps == 0; }
  void reset_epoch_count(const Epoch&) { epochs_without_steps_ = 0; }

  const QVRMotionFrontEnd& front_end_;
  StateMachine machine_{kTransitions};
  u32 epochs_without_steps_ = 0;
  u64 last_time_ = 0;
  float level_ = 0;
};
