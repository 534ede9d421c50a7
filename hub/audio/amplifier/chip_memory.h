// Content of the amplifier's own memory: a waveform, and register sequences that the chip executes by itself. With
// these the amplifier can play while all processors sleep.
#pragma once
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/assets/store.h"

namespace amplifier {
struct MemoryRegion {
  u32 address, size;  // both in bytes
};
constexpr MemoryRegion kWaveformRegion{kMemory + 0x1000, 6144};

struct RegisterSequenceRegion : MemoryRegion {
  // Trigger register; 0: the sequence has no trigger and runs whenever AmplifierPower::kCommonCircuits is switched on.
  u32 trigger = 0;
  u32 options = 0;
  u32 pin = 0;
};
constexpr RegisterSequenceRegion kRegisterSequenceRegions[] = {
    {{kMemory + 0x500, 1024}},
    {{kMemory + 0xC0, 1024}, 0xC018, 1 << 20 | 0x40 << 22, 1},
};

// These functions check whether an asset can be written to the chip.
IoStatus check_waveform(const AudioResource& waveform);
IoStatus check_sequence(const AudioResource& sequence);

// Size of the headers in front of the waveform's samples, in bytes.
u32 headers_size(const AudioResource& waveform);
IoStatus write_headers(const AudioResource& waveform);
Bytes sequence_words(const AudioResource& sequence);  // empty if the sequence is incomplete
}  // namespace amplifier
