#include "hub/audio/playback/mixer.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/saturating.h"
#include "hub/audio/failure.h"

bool read_play_request(Bytes data, ClientPlayHapticRequest& out) {
  if (data.size() < out.size(0) || data.size() > sizeof out) return false;
  std::memcpy(static_cast<void*>(&out), data.data(), data.size());
  return out.count <= out.kMaxEntries && out.size(out.count) <= data.size();
}

ChannelPlayEntries entries_by_channel(const ClientPlayHapticRequest& request) {
  constexpr ClientPlayHapticRequest::Entry kSilence{.amplifier = 0, .asset = 0xFFFF, .start = 0, .gain = 0};
  ChannelPlayEntries entries{kSilence, kSilence};
  for (const auto& entry : std::span(request.entries).first(request.count))
    if (const u32 channel = channelIndexForKey(entry.amplifier); channel < entries.size())
      entries[channel] = entry;
  return entries;
}

IoStatus HapticMixer::prepare(const ClientPlayHapticRequest& request, const AssetStore& assets) {
  std::array<Channel, kChannelCount> channels{};
  u32 first = safety_offset, end = 0;
  const ChannelPlayEntries entries = entries_by_channel(request);
  for (u32 i = 0; i < kChannelCount; ++i) {
    const auto& entry = entries[i];
    if (!entry.amplifier) continue;
    const AudioResource* const waveform = assets.resourceForId(entry.asset);
    if (!waveform)
      return log_node_failure(FailureKind::condition,
                              "mCurrentPlaybackRequest[channelIndex].asset < AssetCount",
                              IoStatus::bad_argument);
    const u32 start = static_cast<u16>(entry.start);
    channels[i] = {waveform, start, entry.gain};
    first = std::min(first, start);
    end = std::max(end, start + waveform->frame_count());
  }
  const u32 lead_in = safety_offset - first;
  for (Channel& channel : channels) channel.start += lead_in;
  channels_ = channels;
  frames_ = saturating_add(request.duration == request.kPlayToEnd ? end : request.duration, lead_in);
  next_ = 0;
  return IoStatus::ok;
}

bool HapticMixer::will_read(const AudioResource* waveform) const {
  return remaining_frames() && std::ranges::any_of(channels_, [&](const Channel& channel) {
           return channel.waveform == waveform && next_ < channel.start + waveform->frame_count();
         });
}

// Reads a sample and applies the gain. Samples with more than 16 bits lose their lowest bits.
static s16 sample(const std::byte* at, u32 size, s32 gain) {
  s16 value;
  if (size == 1)
    value = static_cast<s16>(std::to_integer<u16>(*at) << 8);
  else
    std::memcpy(&value, at + size - sizeof value, sizeof value);
  using Limits = std::numeric_limits<s16>;
  return static_cast<s16>(std::clamp<s64>(s64{value} * gain >> 16, Limits::min(), Limits::max()));
}

std::span<std::byte> HapticMixer::read(std::span<std::byte> space) {
  const u32 frames = std::min(static_cast<u32>(space.size() / kFrameSize), remaining_frames()),
            last = next_ + frames;
  const auto out = space.first(frames * kFrameSize);
  std::ranges::fill(out, std::byte{});
  for (u32 i = 0; i < kChannelCount; ++i) {
    const auto& [waveform, start, gain] = channels_[i];
    if (!waveform) continue;
    const u32 size = waveform->frame_size(), end = std::min(last, start + waveform->frame_count());
    for (u32 frame = std::max(next_, start); frame < end; ++frame) {
      const s16 value = sample(&waveform->data[u64{size} * (frame - start)], size, gain);
      std::memcpy(&out[kFrameSize * (frame - next_) + sizeof value * i], &value, sizeof value);
    }
  }
  next_ = last;
  return out;
}
