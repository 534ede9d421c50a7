// What the host loads into the audio nodes: waveforms to play, and firmware.
#pragma once
#include <span>

#include "common/types.h"

// A property of every node that keeps assets. The asset stands behind this.
constexpr u32 kLoadAsset = 201;
struct AssetPacket {
  u32 checksum;
  u32 unused;
  u64 size;
};
static_assert(sizeof(AssetPacket) == 16);

constexpr u32 asset_checksum(std::span<const std::byte> asset) {
  std::byte sum{};
  for (const std::byte byte : asset) sum ^= byte;
  return static_cast<u32>(sum);
}

// Each begins with it.
struct AssetDescriptor {
  u32 type;  // four characters
  u16 version;
  u16 id;
};

// Samples follow.
struct [[gnu::packed]] WaveformHeader {
  static constexpr u16 kVersion = 2;  // others have no samples

  AssetDescriptor descriptor;
  u16 rate;  // Hz
  u8 sample_bits;
  u8 repeats;
  u16 silence_before, silence_between;  // frames
  u16 size;
};
static_assert(sizeof(WaveformHeader) == 18);

struct FirmwareDataHeader {
  AssetDescriptor descriptor;  // 'FWdt'
  u32 size;
};
static_assert(sizeof(FirmwareDataHeader) == 12);
