// Encodes the purpose of requested memory for the host.
#include "neural/framework/memory/host_allocations.h"

namespace {
constexpr u32 kPackedFlag = 1u << 31;
}

int EncodeLegacy(u32 tag, u32* word, u32 mode) {
  *word = mode ? tag : tag & ~kPackedFlag;
  return mode ? -1 : 0;
}

int Encode5bPacking(u32 tag, u32* word, u32 mode) {
  constexpr u32 kModes = 15, kModeShift = 20, kLetterBits = 5;
  *word = tag;
  if (mode >= kModes) return -1;
  u32 packed = kPackedFlag | mode << kModeShift;
  for (u32 shift = 0; tag; tag >>= 8, shift += kLetterBits) {
    const char letter = static_cast<char>(tag);
    const u32 number = static_cast<u32>(letter & 0x1F);
    const bool is_letter = ((letter & 0xC0) == 0x40) && number >= 1 && number <= 26;
    if (!is_letter && letter != '0') return -1;
    if (is_letter) packed |= number << shift;
  }
  *word = packed;
  return 0;
}
