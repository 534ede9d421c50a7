// Decides which of the two state machines may send an alert. A fall from a bicycle differs from a fall on foot, so each
// has a state machine of its own.
#pragma once
#include "hub/motion/fall/alert_machine.h"

class QVRHMXFallAlertStateMachineReferee final : public FallArbiter {
 public:
  enum Transition : u8 { kStarted = 1, kPaused, kResumed, kEnded };

  QVRHMXFallAlertStateMachineReferee(const FallSettings& settings, FallReporter& reporter,
                                     const ImpactHistory& history);

  // These functions take the workout that the wearer has started, and its transitions: start, pause, resume, end.
  void set_workout(u8 type);
  void recordTransition(u64 time, u8 transition);
  void applyOverrides();  // applies the host's settings

  // Takes the host's report about the movement after an impact during a ride.
  void add_ride(u32 activity, float distance);

  bool sendFallAlert(const FallAlertStateMachine& machine) override;
  bool cyclingVeto(const FallAlertStateMachine& machine, u64 time) override;
  void on_monitoring_started(const FallAlertStateMachine& machine) override;

  u8 operatingMode = kOnFoot;
  FallAlertStateMachine general, cycling;

 private:
  enum RidingState { kOff, kRiding, kRecentlyStopped, kAboutToRide };
  struct CyclingStateChange {
    u64 time;
    u8 transition;
    bool is_start() const { return transition == kStarted || transition == kResumed; }
  };

  RidingState riding_state_at(u64 impact) const;
  void scheduleCyclingStop();

  const FallSettings& settings_;
  FallReporter& reporter_;
  QVRRingBuffer<CyclingStateChange, 10> transitions_;
  QVRRingBuffer<u32, 9> ridden_;  // the wearer's activities after the impact, as reported by the host
  float distance_ = 0;            // distance since the impact, in metres
};
