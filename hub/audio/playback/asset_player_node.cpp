// Node 'bhap': stores the haptic motor's waveforms and provides the samples of a play request.
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"
#include "hub/audio/playback/mixer.h"
#include "hub/audio/trace.h"

namespace {
constexpr u32 kMaxAssets = 20, kAssetMemorySize = 20'480, kMinBlockSize = 512;
constinit std::array<std::byte, kAssetMemorySize> memory{};
constinit std::array<AssetStore::Slot, kMaxAssets> slots{};

class AssetPlayerNode final : public AudioNode {
 public:
  IoStatus init(RunLoop& run_loop) override {
    constexpr u32 kSettlingFrames = 20;
    run_loop_ = &run_loop;
    set_format({.rate = 48'000, .channels = HapticMixer::kChannelCount});
    mixer_.safety_offset = kSettlingFrames;
    return IoStatus::ok;
  }

  u32 inputFramesAvailable(bool& has_ended) override {
    has_ended = !mixer_.remaining_frames();
    return mixer_.remaining_frames();
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus read_samples(std::span<std::byte> buffer, u32& size) override {
    size = static_cast<u32>(mixer_.read(buffer).size());
    return IoStatus::ok;
  }
  IoStatus perform_state_change(AudioState, AudioState to) override {
    if (to == AudioState::running) mixer_.rewind();
    return IoStatus::ok;
  }

  // Returns whether the node 'grdy', which reads the samples for the output, still needs samples of the waveform. If
  // the output stalls, 'grdy' gives up after a while and then needs none.
  bool is_being_read(u32 waveform) const {
    const AudioNode* const pump = audio_node(AudioNodeId::grdy);
    return pump && pump->is_processing() && mixer_.will_read(assets_.resourceForId(waveform));
  }

  // Replaces a waveform. If it is being played, this function first waits until all of its samples have been read.
  // Meanwhile, the host's next commands to the audio service have to wait.
  static IoStatus load(AudioNodeBase& node, Bytes packet) {
    auto& self = static_cast<AssetPlayerNode&>(node);
    Bytes asset;
    AudioResource waveform;
    if (const IoStatus status = unpack_asset(packet, asset); status != IoStatus::ok) return status;
    if (const IoStatus status = read_waveform(asset, waveform); status != IoStatus::ok)
      return log_node_failure(
          FailureKind::call,
          "pcmResource.updateWithResource(internalDataPacket->mDataSize, internalDataPacket->mData)", status);
    const char* const wrong =
        waveform.descriptor.id >= kMaxAssets ? "!(pcmResource.getResourceID() >= AssetCount)"
        : !waveform.sample_bits              ? "pcmResource.getBitDepth() != kVelkoBEVAudioBitDepth_Unknown"
        : !waveform.rate ? "pcmResource.getSampleRate() != kVelkoBEVAudioSampleRate_Unknown"
                         : nullptr;
    if (wrong) return log_node_failure(FailureKind::condition, wrong, IoStatus::bad_argument);
    self.run_loop_->runUntil([&] { return !self.is_being_read(waveform.descriptor.id); });
    self.play_counts_[waveform.descriptor.id] = 0;
    return self.assets_.load(asset);
  }
  static IoStatus prepare(AudioNodeBase& node, Bytes data) {
    auto& self = static_cast<AssetPlayerNode&>(node);
    if (self.state() == AudioState::running) return IoStatus::busy;
    ClientPlayHapticRequest request{};
    if (!read_play_request(data, request)) return IoStatus::bad_argument;
    const ChannelPlayEntries entries = entries_by_channel(request);
    trace(AudioEvent::waveforms_selected, self.record->identifier,
          (entries[0].asset & 0xFF) << 8 | (entries[1].asset & 0xFF));
    const IoStatus status = self.mixer_.prepare(request, self.assets_);
    for (const auto& entry : entries)
      if (status == IoStatus::ok && entry.amplifier) ++self.play_counts_[entry.asset];
    return status;
  }

  static IoStatus refuse(AudioNodeBase&, Bytes) {
    return log_node_failure(FailureKind::condition, "!(true)", IoStatus::unsupported);
  }
  u32 asset_count() const { return kMaxAssets; }
  u32 free_bytes() const { return assets_.memory.freeBytes(); }
  u32 used_bytes() const { return assets_.memory.usedBytes(); }
  u32 safety_offset() const { return mixer_.safety_offset; }
  static IoStatus set_safety_offset(AudioNodeBase& node, Bytes data) {
    if (data.size() != sizeof(u32))
      return log_node_failure(FailureKind::condition, "!(sizeof(uint32_t) != inPropertySize)",
                              IoStatus::bad_argument);
    static_cast<AssetPlayerNode&>(node).mixer_.safety_offset = Reader(data).read<u32>();
    return IoStatus::ok;
  }
  static IoStatus get_play_counts(const AudioNodeBase& node, Writer& out) {
    const auto& counts = static_cast<const AssetPlayerNode&>(node).play_counts_;
    if (out.remaining() < sizeof(u32) + sizeof counts)
      return log_node_failure(FailureKind::condition,
                              "!((AssetCount+1) * sizeof(uint32_t) > (*inoutPropertyDataSize))",
                              IoStatus::bad_argument);
    out.write(kMaxAssets);
    out.write(counts);
    return IoStatus::ok;
  }

  RunLoop* run_loop_ = nullptr;
  AssetStore assets_{read_waveform, slots, AssetMemory(memory, kMinBlockSize)};
  HapticMixer mixer_;
  std::array<u32, kMaxAssets> play_counts_{};
};

constinit const NodeProperties AssetPlayerNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            readable_property<&AssetPlayerNode::asset_count>(200, refuse),
            {kLoadAssetProperty, nullptr, load},
            readable_property<&AssetPlayerNode::free_bytes>(202),
            readable_property<&AssetPlayerNode::used_bytes>(203),
            readable_property<&AssetPlayerNode::safety_offset>(204, set_safety_offset),
            {kPrepareToPlayProperty, nullptr, prepare},
            {207, get_play_counts, nullptr},
        },
};

constinit AssetPlayerNode player;
}  // namespace

AUDIO_NODE(bhap, player);
