// A node whose hardware is on while the node is in a certain state or a higher one. If the hardware cannot be switched
// off, the node still changes to the lower state; the failure is returned and the attempt repeated.
#pragma once
#include <optional>

#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  // Clears the sample formats, because most of these nodes process no samples.
  constexpr explicit SwitchedNode(AudioState state) : state_(state) { set_format({0, 0, 0, 0}); }

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  // Switches the hardware on or off. A failed enable(false) is repeated until it succeeds. enable(false) is also called
  // after enable(true) has failed.
  virtual IoStatus enable(bool on) = 0;

  // Switches the hardware on when the node reaches `state_`. Subclasses that also have to act in other states override
  // this function.
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    return to > from ? checkStateDispatchEvent(to) : IoStatus::ok;
  }
  IoStatus reach_requested_state() override {
    const IoStatus status = AudioNode::reach_requested_state();
    return first_failure(status, checkStateDispatchEvent(state()));
  }

 private:
  // Switches the hardware on when the node reaches `state_`, and off when the node falls below it. After a failure, the
  // hardware's state is unknown, so the next change of the node's state switches it again.
  IoStatus checkStateDispatchEvent(AudioState now) {
    const bool on = now >= state_;
    if (is_switched_on_ == on) return IoStatus::ok;
    is_switched_on_.reset();
    const IoStatus status =
        log_node_failure(FailureKind::call, "_callEventFunction(stateChangeTy, outPending)", enable(on));
    if (status == IoStatus::ok) is_switched_on_ = on;
    return status;
  }

  const AudioState state_;
  std::optional<bool> is_switched_on_ = false;
};
