// The host as the neural engine's controller greets it: over scratch registers, until the firmware has laid out its
// channels in the host's memory.
#pragma once
#include "host/session.h"
#include "neural/protocol/boot.h"
#include "soc/neural/platform.h"

namespace host {

class NeuralHost {
 public:
  // The transcript has the words of both sides as if each register were an endpoint, from this one on.
  static constexpr u32 kScratchEndpoint = 0x100;

  NeuralHost(Session& session, soc::NeuralPlatform& platform);

  // What the firmware is given; may change until it starts.
  std::vector<u32> arguments = std::vector<u32>(49);
  u64 extra_heap_size = 8 << 20;

  bool is_up() const { return stage_ == running; }
  std::span<const ChannelRow> channels() const { return channels_; }

 private:
  enum Stage { waits_for_firmware, gave_record, gave_go, running };

  void hear(u32 index, u32 value);
  void answer();
  void give_record();
  void take_channels();
  void say(ScratchRegister index, u32 value);

  Session& session_;
  soc::NeuralPlatform& platform_;
  Stage stage_ = waits_for_firmware;
  u64 channel_count_ = 0;
  std::span<ChannelRow> channels_;
};

}  // namespace host
