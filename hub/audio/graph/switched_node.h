// A node that switches something on with the step up into a state, and off with the step out of it. It goes down even if
// not everything behind it does: that is answered, and left to the next start.
#pragma once
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  constexpr explicit SwitchedNode(AudioState state) : state_(state) {}

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  virtual IoStatus enable(bool on) = 0;

  // Whoever overrides it adds what other steps do.
  IoStatus performStateChange(AudioState from, AudioState to) override {
    if (to == state_ && from < to) return enable(true);
    if (from == state_ && to < from) stopped_ = enable(false);
    return IoStatus::ok;
  }
  IoStatus settle() override {
    stopped_ = IoStatus::ok;
    const IoStatus status = AudioNode::settle();
    return first_failure(status, stopped_);
  }

 private:
  const AudioState state_;
  IoStatus stopped_ = IoStatus::ok;  // on the last way down
};
