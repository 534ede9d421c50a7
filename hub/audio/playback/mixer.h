// Mixes the waveforms of a play request into frames with two samples, one for each amplifier channel.
#pragma once
#include "hub/audio/assets/store.h"
#include "hub/audio/protocol.h"

// Reads a play request. Returns false if it is incomplete or has too many entries.
bool read_play_request(Bytes data, ClientPlayHapticRequest& out);

using ChannelPlayEntries = std::array<ClientPlayHapticRequest::Entry, ClientPlayHapticRequest::kMaxEntries>;
// Returns the entry that each channel plays: the request's last entry for its amplifier, or an empty one.
ChannelPlayEntries entries_by_channel(const ClientPlayHapticRequest& request);

class HapticMixer {
 public:
  static constexpr u32 kChannelCount = ClientPlayHapticRequest::kMaxEntries;
  static constexpr u64 kFrameSize = kChannelCount * sizeof(s16);

  // The minimum number of frames before the first waveform, so that the hardware can settle.
  u32 safety_offset = 0;

  IoStatus prepare(const ClientPlayHapticRequest& request, const AssetStore& assets);
  void rewind() { next_ = 0; }
  u32 remaining_frames() const { return frames_ - next_; }
  bool will_read(const AudioResource* waveform) const;  // whether the remaining frames use this waveform
  // Fills the space with as many frames as fit, and returns them.
  std::span<std::byte> read(std::span<std::byte> space);

 private:
  struct Channel {
    const AudioResource* waveform;  // null: silence
    u32 start;
    s32 gain;
  };

  std::array<Channel, kChannelCount> channels_{};
  u32 frames_ = 0, next_ = 0;
};
