// A node that switches something on with the step up into a state, and off with the step out of it. It goes down even if
// not everything behind it does: that is answered, and tried again.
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

  // Off until it succeeds, also after a start that has failed.
  virtual IoStatus enable(bool on) = 0;

  // Whoever overrides it adds what other steps do.
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    return to > from ? checkStateDispatchEvent(to) : IoStatus::ok;
  }
  IoStatus settle() override {
    const IoStatus status = AudioNode::settle();
    return first_failure(status, checkStateDispatchEvent(state()));
  }

 private:
  // Switches once for each time that the state is crossed. After a failure nobody knows what is on, and either way is due.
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
