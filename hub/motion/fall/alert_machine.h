// Decides whether a fall becomes an alert. Wearers who walk, get up or continue their activity need no help. If the
// wearer lies still for long enough, an alert is sent, and if the wearer still does not move, an emergency is reported.
#pragma once
#include "hub/motion/core/state_machine.h"
#include "hub/motion/fall/detector.h"
#include "hub/motion/fall/distance.h"
#include "hub/motion/fall/monitor.h"

class FallAlertStateMachine;

// Decides which of two state machines may send an alert: one is for cyclists, the other one for all other wearers.
class FallArbiter {
 public:
  // Returns whether the state machine may send its alert.
  virtual bool sendFallAlert(const FallAlertStateMachine& machine) = 0;
  // Returns whether the wearer has continued riding, so that there was no fall.
  virtual bool cyclingVeto(const FallAlertStateMachine& machine, u64 time) = 0;
  virtual void on_monitoring_started(const FallAlertStateMachine& machine) = 0;

 protected:
  ~FallArbiter() = default;
};

class FallAlertStateMachine {
 public:
  FallAlertStateMachine(const FallSettings& settings, FallReporter& reporter, FallArbiter& arbiter,
                        const ImpactHistory& history, u8 operatingMode);

  enum State : u8 { kIdle, kEvaluating, kAwaitingStillness, kRecovered, kAlertSent };
  enum Event : u8 {
    kFallDetected = 1,
    kEarlyEvaluation,
    kStepsAfterImpact,
    kGettingUp,
    kActivityResumed,
    kStillnessUpdate,
    kSuperseded,  // the other of the two state machines (referee.h) has already evaluated this impact
  };

  bool processImpact(FallImpactRecord& record);  // returns whether the impact was a fall
  void leave_impact_to_other_machine() { machine_.handleEvent(*this, kSuperseded); }

  // These functions take samples. The state machine needs all of them, even if no fall is being evaluated.
  void onAccelSample(u64 time, Vector3 acceleration);
  void onMotionSample(Vector3 acceleration, float tilt);
  void onNoMotionValue(u64 time, float turning);
  void onStepCountUpdate(u32 count, u64 time);
  void onEventWindow(const EventWindow& window);
  void onPressureSamples(const PressureHistory& history) { distance_.add(history); }

  // Enables the state machine and cancels a planned stop. request_stop() disables the state machine as soon as it does
  // not evaluate a fall.
  void start() {
    enabled_ = true;
    stop_scheduled_ = false;
  }
  void request_stop();
  void abort_evaluation();  // aborts the evaluation of a fall, if there is one
  bool is_enabled() const { return enabled_; }
  bool is_stopping() const { return stop_scheduled_; }
  bool is_idle() const { return machine_.state() == kIdle; }
  u8 state() const { return machine_.state(); }
  const FallImpactRecord& impact() const { return impact_; }

  u8 operatingMode;

 private:
  using Stillness = PostImpactMonitor::Stillness;
  using StateMachine = QVRStateMachine<FallAlertStateMachine, Stillness>;
  static const std::array<StateMachine::Transition, 21> kTransitions;

  void startAlert(const FallImpactRecord& record);
  void report(u64 reason) const {
    reporter_.sendStatus(impact_.impactTimestamp, impact_.operatingMode, reason);
  }
  void raise(Event event, const Stillness& now = {}) { machine_.handleEvent(*this, event, now); }
  void disable_if_stop_scheduled();
  u64 find_rhythmic_movement_reasons() const;

  bool earlyActivitySeen(const Stillness& now) const;
  template <u32 kind>
  bool cancelOnEvent(const Stillness&) const;
  bool shouldSendAlert(const Stillness& now) const;
  bool shouldGiveUp(const Stillness& now) const;
  bool sosConfirmed(const Stillness& now) const;
  bool sosNotConfirmed(const Stillness& now) const;

  void begin(const Stillness&);
  void report_superseded_alert(const Stillness&) { report(kHandledByOtherStateMachine); }
  template <s32 code>
  void noAction(const Stillness&);
  void cancelLastAlert(const Stillness&);
  void sendFallAlert(const Stillness& now);
  void report_and_cancel_alert(const Stillness& now);
  void cancelPreviousSOS(const Stillness&);
  void logSOSEvent(const Stillness&);

  StateMachine machine_{kTransitions};
  const FallSettings& settings_;
  FallReporter& reporter_;
  FallArbiter& arbiter_;
  QVRHMXFallDetector detector_;
  PostImpactMonitor monitor_;
  FallDistance distance_;

  bool enabled_ = true, stop_scheduled_ = false;
  FallImpactRecord impact_;        // the impact that is being evaluated
  mutable u64 decision_time_ = 0;  // when the wearer had first been still for long enough; 0: not yet
  // Numbers of consecutive windows in which the wearer must lie still: `still_low_` windows before an alert is sent,
  // and `still_high_` windows before `decision_time_` is set.
  u32 still_low_ = 0, still_high_ = 0;
};
