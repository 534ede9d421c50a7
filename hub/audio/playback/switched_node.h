// A node that switches something on with the step up into a state, and off with the step out of it. It goes down even if
// not everything behind it does: that is answered, and left to the next start.
#pragma once
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  constexpr SwitchedNode(AudioState state, IoStatus (&enable)(bool on)) : state_(state), enable_(enable) {}

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  IoStatus performStateChange(AudioState from, AudioState to) override {
    if (to == state_ && from < to) return enable_(true);
    if (from == state_ && to < from) stopped_ = enable_(false);
    return IoStatus::ok;
  }
  IoStatus settle() override {
    stopped_ = IoStatus::ok;
    const IoStatus status = AudioNode::settle();
    return first_failure(status, stopped_);
  }

 private:
  const AudioState state_;
  IoStatus (&enable_)(bool on);
  IoStatus stopped_ = IoStatus::ok;  // on the last way down
};
