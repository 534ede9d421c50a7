// Corrections of the panel's subpixels as the factory packs them: a header, compressed data, and an MD5 digest of both.
// Figures of the header are little-endian, those of the data big-endian.
#pragma once
#include <array>

#include "common/types.h"

struct SpucHeader {
  static constexpr u32 kKey = 0x4355'5053;  // "SPUC"
  static constexpr u32 kIdPlace = 180, kIdSize = 25, kFiguresPlace = 212, kDigestSize = 16;
  static constexpr u32 kStep = 2;  // subpixels between two samples of a plane, across and down

  static constexpr u32 size(u32 version) {
    if (version < 3) return 216;
    return version == 3 ? 220 : 228;
  }
  // The first versions have a fixed size, and what is not used lies before the digest.
  static constexpr u32 total(u32 version) {
    switch (version) {
      case 1: return 91136;
      case 2: return 110400;
      default: return 0;
    }
  }

  u32 version = 0, key = 0;
  std::array<u8, kIdSize> panel_id{};
  u16 step_across = kStep, step_down = kStep;
  u16 columns = 368, rows = 448;  // of the panel
  u16 lowest = 0, highest = 0;    // nits for which it is meant; only from version 3 on
  u32 length = 0;                 // of the compressed data
};

struct SpucData {
  static constexpr u32 kPoints = 11;  // of brightness, and of grey
  static constexpr u32 kTables = 3 * kPoints * kPoints * 2;

  static constexpr u32 tables(u32 version) { return version < 3 ? 1 : 2; }
  static constexpr u32 planes_place(u32 version) { return 3 * kPoints + tables(version) * kTables; }
};
