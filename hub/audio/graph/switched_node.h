// A node that switches something on with the step into a certain state, and off with the step out of it. If switching
// off fails, the node still goes down; the failure is returned and the operation repeated.
#pragma once
#include <optional>

#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

class SwitchedNode : public AudioNode {
 public:
  constexpr explicit SwitchedNode(AudioState state) : state_(state) {}

 protected:
  ~SwitchedNode() = default;
  bool is_on() const { return state() >= state_; }

  // A failed switch-off is repeated until it succeeds, also after a failed start.
  virtual IoStatus enable(bool on) = 0;

  // Subclasses can override this to handle other steps.
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    return to > from ? checkStateDispatchEvent(to) : IoStatus::ok;
  }
  IoStatus settle() override {
    const IoStatus status = AudioNode::settle();
    return first_failure(status, checkStateDispatchEvent(state()));
  }

 private:
  // Switches once each time the state is crossed. After a failure, the hardware's state is unknown, so the next step
  // switches in any case.
  IoStatus checkStateDispatchEvent(AudioState now) {
    const bool on = now >= state_;
    if (is_switched_on_ == on) return IoStatus::ok;
    is_switched_on_.reset();
    const IoStatus status =
        node_failure(Failed::call, "_callEventFunction(stateChangeTy, outPending)", enable(on));
    if (status == IoStatus::ok) is_switched_on_ = on;
    return status;
  }

  const AudioState state_;
  std::optional<bool> is_switched_on_ = false;
};
