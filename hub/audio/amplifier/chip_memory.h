// What the amplifier's own memory holds: a waveform, and sequences of register values that the chip sets by itself. With
// these it plays while nobody else is awake.
#pragma once
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/assets/store.h"

namespace amplifier {
struct MemoryPlace {
  u32 address, size;  // bytes
};
constexpr MemoryPlace kWaveformPlace{kMemory + 0x1000, 6144};

struct SequencePlace : MemoryPlace {
  u32 trigger = 0;  // a register; 0: the sequence runs whenever the chip's top is switched on
  u32 options = 0;
  u32 pin = 0;
};
constexpr SequencePlace kSequencePlaces[] = {
    {{kMemory + 0x500, 1024}},
    {{kMemory + 0xC0, 1024}, 0xC018, 1 << 20 | 0x40 << 22, 1},
};

// Whether an asset can be written there.
IoStatus check_waveform(const AudioResource& waveform);
IoStatus check_sequence(const AudioResource& sequence);

// The samples of a waveform lie behind its headers.
u32 headers_size(const AudioResource& waveform);
IoStatus write_headers(const AudioResource& waveform);
Bytes sequence_words(const AudioResource& sequence);  // none if they are cut off
}  // namespace amplifier
