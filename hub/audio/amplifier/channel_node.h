// Nodes 'am1 ', 'am2 ' and 'am12': the first channel of the amplifier, the second one, and both. The channels are
// powered when the node reaches the state `pre_warm1`. The step to the state `powered` waits until the channels can
// play.
//
// Two clients can also request a state without using the audio graph: off (0), powered (1) or ready (2 or 3). The
// highest request counts.
#pragma once
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/graph/switched_node.h"

class AmplifierChannelNode final : public SwitchedNode {
 public:
  constexpr explicit AmplifierChannelNode(u32 channel)
      : SwitchedNode(AudioState::pre_warm1), channel_(channel) {}

  void ready() override { is_ready_ = true; }

  // Stores the request if `client` is 0 or 1. In any case, applies the highest stored request.
  IoStatus setAmpState(u16 state, u16 client);
  IoStatus forceAmpState(u32 state);  // sets the state until a client makes its next request
  u32 getHighestAmpState() const { return std::ranges::max(requested_states_); }
  u32 getAmpState() const { return amp_state_; }  // the last state that was reached

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }
  u32 device_ready_flag() const { return is_ready_; }
  static IoStatus set_requested_state(AudioNodeBase& node, Bytes data);
  static IoStatus get_state(const AudioNodeBase& node, Writer& out);
  static IoStatus get_zeros_for_unused_property(const AudioNodeBase& node, Writer& out);
  static IoStatus get_dump(const AudioNodeBase& node, Writer& out);

  IoStatus perform_state_change(AudioState from, AudioState to) override;
  IoStatus enable(bool on) override;
  IoStatus check_clock() const;
  // Requests a change of this node's channel. `event` is the event for the first channel, for example kAmp1On; the
  // function derives the event for the node's own channel from it.
  IoStatus set(AmplifierChip::Event event) const;

  const u32 channel_;
  bool is_in_use_ = false;  // whether the audio graph uses the channel
  // `is_ready_`: all services are available; `has_power_`: switched on by forceAmpState().
  bool is_ready_ = false, has_power_ = false;
  std::array<u16, 2> requested_states_{};
  u32 amp_state_ = 0;
};
