#include "host/hub/haptics.h"

#include <cmath>
#include <numbers>

namespace host {

IoStatus HubHaptics::load(u32 node, std::span<const std::byte> asset) {
  const AssetPacket packet{.checksum = asset_checksum(asset), .size = asset.size()};
  const u32 words[] = {node, kLoadAsset, static_cast<u32>(sizeof packet + asset.size())};
  HubBytes data;
  for (const auto part : {bytes_of(packet), asset}) data.insert(data.end(), part.begin(), part.end());
  return audio_.command(NodeCommand::set_property, words, data).status;
}

IoStatus HubHaptics::load_waveform(u16 id, std::span<const s16> samples, u32 node) {
  const WaveformHeader header{.descriptor = {.type = 'PCM ', .version = WaveformHeader::kVersion, .id = id},
                              .rate = 48'000,
                              .sample_bits = 16,
                              .size = static_cast<u16>(samples.size_bytes())};
  HubBytes asset;
  for (const auto part : {bytes_of(header), std::as_bytes(samples)})
    asset.insert(asset.end(), part.begin(), part.end());
  return load(node, asset);
}

IoStatus HubHaptics::play(const ClientPlayHapticRequest& request) {
  return service_.command(kHapticRequest, bytes_of(request)).status;
}

IoStatus HubHaptics::tap(u32 asset, double gain) {
  constexpr double kUnity = 65'536;
  ClientPlayHapticRequest request{.chain = 'aohp', .count = 1};
  request.entries[0] = {
      .amplifier = kPlayingAmplifiers[1], .asset = asset, .gain = static_cast<s32>(gain * kUnity)};
  return play(request);
}

std::vector<s16> tap_waveform(double frequency, u32 cycles) {
  constexpr double kRate = 48'000, kLoudest = 32'000;
  std::vector<s16> samples(static_cast<std::size_t>(kRate * cycles / frequency));
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const double place = static_cast<double>(i) / static_cast<double>(samples.size());
    samples[i] = static_cast<s16>(kLoudest * std::sin(std::numbers::pi * place) *
                                  std::sin(2 * std::numbers::pi * cycles * place));
  }
  return samples;
}

}  // namespace host
