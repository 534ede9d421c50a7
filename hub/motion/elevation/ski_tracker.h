// Detects the end of a ride in a ski lift and the start of a descent, from the wearer's vertical speed.
#pragma once
#include "hub/motion/core/state_machine.h"
#include "hub/motion/elevation/elevation_record.h"
#include "hub/motion/maths/ring_buffer.h"

class QVRSkiElevationRateTracker {
 public:
  enum Mode : u8 { kAscent = 3, kWait = 4, kStop = 5 };  // modes that the host requests
  enum Result : u8 { kNoResult = 0, kAscentEnded = 1, kDescent = 2 };

  void command(u8 mode);
  bool is_on() const { return is_on_; }
  // Must be called with the latest elevation whenever a StepRecord is published, which happens regularly even without
  // steps; `now` is in microseconds. The tracker switches itself off after a finding.
  Result update(const ElevationRecord& elevation, u64 now);

 private:
  enum State : u8 { kStopped, kAscending, kWaiting };
  enum Event : u8 { kStopEvent, kAscentEvent, kWaitEvent, kAscentEndedEvent, kDescentEvent };
  struct NoArgument {};
  using StateMachine = QVRStateMachine<QVRSkiElevationRateTracker, NoArgument>;
  static const StateMachine::Transition kTransitions[8];

  void start(const NoArgument&) { is_on_ = true; }
  void stop(const NoArgument&);
  void end_ascent(const NoArgument&);
  void begin_descent(const NoArgument&);

  void update_net_change(s32 net_change, u64 second);
  template <typename Condition>
  u32 count_newest_if(u32 count, Condition holds) const;

  StateMachine machine_{kTransitions};
  bool is_on_ = false, is_odd_ = false;
  Result finding_ = kNoResult;
  static constexpr u64 kNever = ~u64{0};
  u64 last_second_ = kNever;
  s32 last_net_ = 0;               // net ascent at `last_second_`, in centimetres
  QVRRingBuffer<float, 9> rates_;  // vertical speeds in centimetres a second
};
