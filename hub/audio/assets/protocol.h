// Formats of assets that the host loads into audio nodes: waveforms and firmware.
#pragma once
#include <span>

#include "common/types.h"

// Property of every node that stores assets. The value is an AssetHeader, followed by the asset.
constexpr u32 kLoadAssetProperty = 201;
struct AssetHeader {
  u32 checksum;
  u32 unused;
  u64 size;
};
static_assert(sizeof(AssetHeader) == 16);

constexpr u32 asset_checksum(std::span<const std::byte> asset) {
  std::byte sum{};
  for (const std::byte byte : asset) sum ^= byte;
  return static_cast<u32>(sum);
}

// Every asset begins with this descriptor.
struct AssetDescriptor {
  u32 type;  // four-character code
  u16 version;
  u16 id;
};

// Header in front of a waveform's samples. The node 'bhap' plays each waveform once, at 48 kHz and without additional
// silence, whatever the header contains. `repeats` and `silence_between` only apply to waveforms in the amplifier's
// memory (node 'lpeM').
//
// The node 'bhap' has space for 20 waveforms with the IDs 0 to 19. Their samples share 20480 bytes, which is 213 ms of
// sound, and each waveform needs at least 512 bytes. If there is not enough space, loading fails with `no_memory`.
// Requests to play an ID without a waveform succeed, but play nothing.
struct [[gnu::packed]] WaveformHeader {
  static constexpr u16 kVersion = 2;  // the samples of other versions are ignored

  AssetDescriptor descriptor;
  u16 rate;  // in Hz
  u8 sample_bits;
  u8 repeats;
  u16 silence_before, silence_between;  // in frames
  u16 size;
};
static_assert(sizeof(WaveformHeader) == 18);

struct FirmwareDataHeader {
  AssetDescriptor descriptor;  // type is 'FWdt'
  u32 size;
};
static_assert(sizeof(FirmwareDataHeader) == 12);
