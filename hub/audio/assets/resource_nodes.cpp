#include "hub/audio/assets/resource_nodes.h"

#include "hub/audio/failure.h"

IoStatus ResourceNode::load(AudioNodeBase& node, Bytes packet) {
  auto& self = static_cast<ResourceNode&>(node);
  Bytes asset;
  if (const IoStatus status = unpack_asset(packet, asset); status != IoStatus::ok) return status;
  return self.store.load(asset);
}

IoStatus ResourceNode::refuse(AudioNodeBase&, Bytes) {
  return log_node_failure(FailureKind::condition, "!(true)", IoStatus::unsupported);
}

constinit const NodeProperties ResourceNode::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable_property<&ResourceNode::count_>(200, refuse),
            {kLoadAssetProperty, nullptr, load},
            readable_property<&ResourceNode::free_bytes>(202),
            readable_property<&ResourceNode::used_bytes>(203),
        },
};

namespace {
// Only two of the ten sequences have storage, because the host uses no others.
constexpr u32 kWaveformCount = 1, kRegisterSequenceCount = 10, kStoredSequenceCount = 2;
constinit std::array<std::byte, 6144> waveform_memory{};
constinit std::array<std::byte, 1536> sequence_memory{};
constinit std::array<AssetStore::Slot, kWaveformCount> waveform_slots{};
constinit std::array<AssetStore::Slot, kStoredSequenceCount> sequence_slots{};
}  // namespace

constinit ResourceNode amplifier_waveforms(read_waveform, kWaveformCount, waveform_slots,
                                           AssetMemory(waveform_memory, 512));
constinit ResourceNode amplifier_sequences(read_firmware_data, kRegisterSequenceCount, sequence_slots,
                                           AssetMemory(sequence_memory, 128));

AUDIO_NODE(lpem, amplifier_waveforms);
AUDIO_NODE(amfw, amplifier_sequences);
