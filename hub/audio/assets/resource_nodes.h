// Nodes 'lpeM' and 'amfw': waveforms and register sequences for the amplifier's own memory.
#pragma once
#include "hub/audio/assets/store.h"
#include "hub/audio/graph/node_base.h"

class ResourceNode final : public AudioNodeBase {
 public:
  constexpr ResourceNode(AssetStore::AssetReader& format, u32 count, std::span<AssetStore::Slot> slots,
                         const AssetMemory& memory)
      : store(format, slots, memory), count_(count) {}

  // Registers the amplifier's node 'l92a' as a listener, so that it is notified of every asset that the host loads.
  IoStatus init(RunLoop&) override {
    return registerPropertyChangeNotificationFor('l92a', kLoadAssetProperty);
  }

  AssetStore store;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  std::span<Listener> listeners() override { return listeners_; }

  static IoStatus load(AudioNodeBase& node, Bytes packet);
  static IoStatus refuse(AudioNodeBase&, Bytes);
  u32 free_bytes() const { return store.memory.freeBytes(); }
  u32 used_bytes() const { return store.memory.usedBytes(); }

  const u32 count_;
  std::array<Listener, 2> listeners_{};
};

extern ResourceNode amplifier_waveforms, amplifier_sequences;
