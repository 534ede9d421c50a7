#include "host/hub/haptics.h"

#include <cmath>
#include <numbers>

#include "hub/framework/firmware/image_format.h"

namespace host {

namespace {
HubMessageData asset_packet(std::span<const std::byte> asset) {
  const AssetHeader packet{.checksum = asset_checksum(asset), .size = asset.size()};
  return join(bytes_of(packet), asset);
}
}  // namespace

HubMessageData waveform_packet(u16 id, std::span<const s16> samples) {
  const WaveformHeader header{.descriptor = {.type = 'PCM ', .version = WaveformHeader::kVersion, .id = id},
                              .rate = 48'000,
                              .sample_bits = 16,
                              .size = static_cast<u16>(samples.size_bytes())};
  return asset_packet(join(bytes_of(header), std::as_bytes(samples)));
}

IoStatus HubHaptics::load(u32 node, std::span<const std::byte> asset) {
  return audio_.set(node, kLoadAssetProperty, asset_packet(asset));
}

IoStatus HubHaptics::load_waveform(u16 id, std::span<const s16> samples, u32 node) {
  return audio_.set(node, kLoadAssetProperty, waveform_packet(id, samples));
}

IoStatus HubHaptics::load_sequence(u16 id, std::span<const u32> words, u16 version) {
  const struct {
    u16 version, words;
    u8 unused[36];
  } start{version, static_cast<u16>(words.size()), {}};
  const FirmwareDataHeader header{.descriptor = {.type = 'FWdt', .version = 0, .id = id},
                                  .size = static_cast<u32>(sizeof start + words.size_bytes())};
  return load('amfw', join(bytes_of(header), bytes_of(start), std::as_bytes(words)));
}

IoStatus HubHaptics::load_firmware(std::span<const std::byte> image) {
  return audio_.set('lpfw', 200, image);
}

IoStatus HubHaptics::play(const ClientPlayHapticRequest& request) {
  return service_.command(kHapticRequest, bytes_of(request)).status;
}

IoStatus HubHaptics::tap(u32 asset, double gain) {
  constexpr double kUnity = 65'536;
  ClientPlayHapticRequest request{.chain = 'aohp', .count = 1};
  request.entries[0] = {.amplifier = channelKey(1), .asset = asset, .gain = static_cast<s32>(gain * kUnity)};
  return play(request);
}

HubMessageData audio_processor_firmware() {
  struct {
    u32 before[2] = {0x8'0400, 1};
    u32 memory[4] = {0x1111'1111, 0x2222'2222, 0x3333'3333, 0x4444'4444};
    u32 after[2] = {0x8'0404, 2};
    FirmwareTableEntry table[3] = {{.address = 0, .offset = 0, .file_size = 8},
                                   {.address = 0x1'0000, .offset = 8, .file_size = 16},
                                   {.address = 0, .offset = 24, .file_size = 8}};
    FirmwareTrailer trailer{
        .tag = FirmwareTrailer::kTag, .version = FirmwareTrailer::kVersion, .table = 32, .segments = 3};
  } const image;
  const auto bytes = bytes_of(image);
  return {bytes.begin(), bytes.end()};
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
