// 'am1 ', 'am2 ', 'am12': the amplifier's channels, the first, the second and both. They get power with the second step up,
// and are waited for with the third.
//
// Two clients may also ask without the graph: for off (0), powered (1) or ready (2 or 3). The highest wish counts.
#pragma once
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/graph/switched_node.h"

class AmplifierChannelNode final : public SwitchedNode {
 public:
  constexpr explicit AmplifierChannelNode(u32 channel)
      : SwitchedNode(AudioState::pre_warm1), channel_(channel) {}

  void ready() override { is_ready_ = true; }

  IoStatus setAmpState(u16 state, u16 client);  // an unknown client only has the highest wish fulfilled again
  IoStatus forceAmpState(u32 state);            // whatever they wish, until one of them asks again
  u32 getHighestAmpState() const { return std::ranges::max(wishes_); }
  u32 getAmpState() const { return amp_state_; }  // what was fulfilled last

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }
  u32 is_device_ready() const { return is_ready_; }
  static IoStatus set_wish(AudioNodeBase& node, Bytes data);
  static IoStatus get_state(const AudioNodeBase& node, Writer& out);
  static IoStatus get_unused(const AudioNodeBase& node, Writer& out);
  static IoStatus get_dump(const AudioNodeBase& node, Writer& out);

  IoStatus perform_state_change(AudioState from, AudioState to) override;
  IoStatus enable(bool on) override;
  IoStatus check_clock() const;
  IoStatus set(AmplifierChip::Event event) const;  // of the first channel

  const u32 channel_;
  bool is_in_use_ = false;                     // by the graph
  bool is_ready_ = false, has_power_ = false;  // without the graph
  std::array<u16, 2> wishes_{};
  u32 amp_state_ = 0;
};
