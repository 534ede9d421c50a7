// A node that switches something on with the step up into a state, and off with the step out of it. It goes down even if
// not everything behind it does: that is answered, and tried again.
#pragma once
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  constexpr explicit SwitchedNode(AudioState state) : state_(state) {}

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  // Off until it succeeds, also after a start that has failed.
  virtual IoStatus enable(bool on) = 0;

  // Whoever overrides it adds what other steps do.
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    if (to != state_ || to < from) return IoStatus::ok;
    needs_stop_ = true;
    return enable(true);
  }
  IoStatus settle() override {
    const IoStatus status = AudioNode::settle();
    if (is_on() || !needs_stop_) return status;
    const IoStatus stopped = enable(false);
    needs_stop_ = stopped != IoStatus::ok;
    return first_failure(status, stopped);
  }

 private:
  const AudioState state_;
  bool needs_stop_ = false;
};
