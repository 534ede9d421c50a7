// A node that switches something on with the step up into a state, and off with the step out of it.
#pragma once
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  constexpr SwitchedNode(AudioState state, IoStatus (&enable)(bool on)) : state_(state), enable_(enable) {}

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  IoStatus performStateChange(AudioState from, AudioState to) override {
    if (to == state_ && from < to) return enable_(true);
    if (from == state_ && to < from) return enable_(false);
    return IoStatus::ok;
  }

 private:
  const AudioState state_;
  IoStatus (&enable_)(bool on);
};
