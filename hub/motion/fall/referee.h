// Decides which of the two machines may call for help: a fall from a bicycle looks different from one on foot.
#pragma once
#include "hub/motion/fall/alert_machine.h"

class QVRHMXFallAlertStateMachineReferee final : public FallArbiter {
 public:
  enum Transition : u8 { kStarted = 1, kPaused, kResumed, kEnded };

  QVRHMXFallAlertStateMachineReferee(const FallSettings& settings, FallReporter& reporter,
                                     const ImpactHistory& history);

  // The wearer said what he is doing, and what he does then: pauses, and goes on.
  void set_workout(u8 type);
  void recordTransition(u64 time, u8 transition);
  void applyOverrides();  // of the host's settings

  // What happened after an impact during a ride, says the host.
  void add_ride(u32 activity, float distance);

  bool sendFallAlert(const FallAlertStateMachine& machine) override;
  bool cyclingVeto(const FallAlertStateMachine& machine, u64 time) override;
  void watch_begins(const FallAlertStateMachine& machine) override;

  u8 operatingMode = kOnFoot;
  FallAlertStateMachine general, cycling;

 private:
  enum Decision { kOff, kRides, kJustStopped, kSoonRides };
  struct Recorded {
    u64 time;
    u8 transition;
    bool starts() const { return transition == kStarted || transition == kResumed; }
  };

  Decision decide(u64 impact) const;
  void scheduleCyclingStop();

  const FallSettings& settings_;
  FallReporter& reporter_;
  QVRRingBuffer<Recorded, 10> transitions_;
  QVRRingBuffer<u32, 9> ridden_;  // activities after the impact
  float distance_ = 0;            // metres since then
};
