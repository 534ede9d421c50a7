#include "hub/sensors/inertial/bmi284tc/merging_state_machine.h"

#include "hub/framework/log.h"

void SFMergingStateMachine::set_target_state(u32 value) {
  if (state_ == states_.idle) {
    target_ = value;
    if (std::exchange(requested_, kNone) != kNone) timer_.stop();
    request(states_.start);
  } else if (is_accepting_) {
    target_ = value;
  } else {
    next_target_ = value;
  }
}

void SFMergingStateMachine::request(u32 state, u64 delay) {
  if (requested_ != kNone) HMX_assert_fail(requested_);
  const bool starts = state == states_.start;
  if (starts && (state_ != states_.idle || delay)) HMX_assert_fail(state_);
  requested_ = state;
  deadline_ = starts ? last_change_ + hold_time : HMX_get_time() + delay;
  if (!is_entering_) advance_state();
}

void SFMergingStateMachine::onTimer() {
  if (HMX_get_time() < deadline_) HMX_assert_fail(deadline_);
  advance_state();
}

void SFMergingStateMachine::advance_state() {
  u64 now = HMX_get_time();
  for (; requested_ != kNone && deadline_ <= now; now = HMX_get_time())
    enter_state(std::exchange(requested_, kNone), now);
  if (requested_ != kNone) timer_.signal_after(deadline_ - now);
}

void SFMergingStateMachine::enter_state(u32 state, u64 now) {
  if (std::exchange(state_, state) != state) last_change_ = now;
  if (state == states_.committing) is_accepting_ = false;
  is_entering_ = true;
  handler_(owner_, state);
  if (state == states_.idle) {
    is_accepting_ = true;
    if (next_target_) {
      target_ = *std::exchange(next_target_, {});
      request(states_.start);
    }
  } else if (requested_ == kNone) {
    HMX_assert_fail(state);  // the state machine would stay in this state forever
  }
  is_entering_ = false;
}
