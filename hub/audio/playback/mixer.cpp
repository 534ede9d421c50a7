#include "hub/audio/playback/mixer.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/saturating.h"

bool read_play_request(Bytes data, ClientPlayHapticRequest& out) {
  if (data.size() < out.size(0) || data.size() > sizeof out) return false;
  std::memcpy(static_cast<void*>(&out), data.data(), data.size());
  return out.count <= out.kMostEntries && out.size(out.count) <= data.size();
}

IoStatus HapticMixer::prepare(const ClientPlayHapticRequest& request, const AssetStore& assets) {
  std::array<Channel, kChannels> channels{};
  u32 first = safety_offset, end = 0;
  for (const auto& entry : std::span(request.entries).first(request.count)) {
    const auto amplifier = std::ranges::find(kPlayingAmplifiers, entry.amplifier);
    if (amplifier == std::end(kPlayingAmplifiers)) continue;
    const AudioResource* const waveform = assets.resourceForId(entry.asset);
    if (!waveform) return IoStatus::bad_argument;
    const u32 start = static_cast<u16>(entry.start), stop = start + waveform->frames();
    channels[amplifier - kPlayingAmplifiers] = {waveform->data, waveform->frame_size(), start, stop,
                                                entry.gain};
    first = std::min(first, start);
    end = std::max(end, stop);
  }
  const u32 lead_in = safety_offset - first;
  for (Channel& channel : channels) channel.start += lead_in, channel.end += lead_in;
  channels_ = channels;
  frames_ = saturating_add(request.duration == request.kUntilTheEnd ? end : request.duration, lead_in);
  next_ = 0;
  return IoStatus::ok;
}

// Deeper samples than the amplifier's lose their lowest bits.
s16 HapticMixer::sample(const Channel& channel, u32 frame) {
  if (frame < channel.start || frame >= channel.end) return 0;
  const u32 size = channel.sample_size, taken = std::min<u32>(size, sizeof(s32));
  u32 value = 0;
  std::memcpy(reinterpret_cast<std::byte*>(&value) + sizeof value - taken,
              channel.samples.data() + size * (frame - channel.start) + size - taken, taken);
  const s64 scaled = s64{static_cast<s32>(value & 0xFFFF'0000)} * channel.gain >> 32;
  using Limits = std::numeric_limits<s16>;
  return static_cast<s16>(std::clamp<s64>(scaled, Limits::min(), Limits::max()));
}

std::span<std::byte> HapticMixer::read(std::span<std::byte> space) {
  const u32 frames = std::min(static_cast<u32>(space.size() / kFrameSize), left());
  std::byte* out = space.data();
  for (const u32 end = next_ + frames; next_ < end; ++next_)
    for (const Channel& channel : channels_) {
      const s16 value = sample(channel, next_);
      std::memcpy(out, &value, sizeof value);
      out += sizeof value;
    }
  return space.first(frames * kFrameSize);
}
