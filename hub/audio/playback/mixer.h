// Makes frames of two samples, one for each amplifier, of the waveforms that a request names.
#pragma once
#include "hub/audio/assets/store.h"
#include "hub/audio/protocol.h"

// False: it is cut off, or has more entries than fit.
bool read_play_request(Bytes data, ClientPlayHapticRequest& out);

// What each channel plays: the last entry for its amplifier, or one without.
using ChannelEntries = std::array<ClientPlayHapticRequest::Entry, ClientPlayHapticRequest::kMostEntries>;
ChannelEntries entries_of_channels(const ClientPlayHapticRequest& request);

class HapticMixer {
 public:
  static constexpr u32 kChannels = ClientPlayHapticRequest::kMostEntries;
  static constexpr u64 kFrameSize = kChannels * sizeof(s16);

  // A waveform never starts earlier than this, so that the hardware has settled.
  u32 safety_offset = 0;  // frames

  IoStatus prepare(const ClientPlayHapticRequest& request, const AssetStore& assets);
  void restart() { next_ = 0; }
  u32 left() const { return frames_ - next_; }
  bool will_read(const AudioResource* waveform) const;  // whether the frames that are left need it
  // As many frames as there is room for.
  std::span<std::byte> read(std::span<std::byte> space);

 private:
  struct Channel {
    const AudioResource* waveform;  // null: silence
    u32 start;
    s32 gain;
  };

  std::array<Channel, kChannels> channels_{};
  u32 frames_ = 0, next_ = 0;
};
