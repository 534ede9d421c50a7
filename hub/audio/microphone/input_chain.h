// Chains that use the microphone. When a chain is switched on, the microphone starts before the nodes that use its
// samples. When the chain is switched off, the node 'in0 ', which reads the samples, stops first.
#pragma once
#include "hub/audio/graph/chain.h"

class InputChain : public AudioChain {
 public:
  constexpr explicit InputChain(const ChainSwitchingOrders& order, u32 kind = 0)
      : AudioChain({.up = order.up, .down = order.down, .listed = order.down}), kind_(kind) {}

 protected:
  ~InputChain() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  void log_failed_step(const AudioNodeRecord& node, AudioState next, IoStatus status) const override;

 private:
  struct ChannelControl {
    // Bit masks; the channels that are in both `channels` and `channel_mask` are used.
    u32 channels, channel_mask, unused, unused2;
  };
  const ChannelControl& getChannelControl() const { return channels_; }
  static IoStatus setChannelControl(AudioNodeBase& node, Bytes data);

  const u32 kind_;
  ChannelControl channels_{1, 1, 0, 1};
  const AudioFormat format_{};
};
