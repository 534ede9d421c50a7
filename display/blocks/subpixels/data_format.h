// The factory's format of the subpixel corrections: a header, compressed data, and an MD5 digest of both. Numbers are
// little-endian in the header and big-endian in the data.
#pragma once
#include <array>

#include "common/types.h"

struct SpucHeader {
  static constexpr u32 kKey = 0x4355'5053;  // "SPUC"
  static constexpr u32 kIdOffset = 180, kIdSize = 25, kNumericFieldsOffset = 212, kDigestSize = 16;
  static constexpr u32 kSampleDistance =
      2;  // horizontal and vertical distance of the samples in a plane, in subpixels

  static constexpr u32 size(u32 version) {
    if (version < 3) return 216;
    return version == 3 ? 220 : 228;
  }
  // Returns the size of header, data and digest together, or 0 if the version has no fixed size. Data of fixed size
  // contain unused space before the digest.
  static constexpr u32 total(u32 version) {
    switch (version) {
      case 1: return 91136;
      case 2: return 110400;
      default: return 0;
    }
  }

  u32 version = 0, key = 0;
  std::array<u8, kIdSize> panel_id{};
  u16 step_across = kSampleDistance, step_down = kSampleDistance;
  u16 columns = 368, rows = 448;  // size of the panel
  u16 lowest = 0, highest = 0;    // range of brightness in nits; since version 3
  u32 length = 0;                 // size of the compressed data
};

struct SpucData {
  static constexpr u32 kTableLevelCount = 11;  // number of brightness and grey levels
  static constexpr u32 kTableSize = 3 * kTableLevelCount * kTableLevelCount * 2;

  static constexpr u32 tables(u32 version) { return version < 3 ? 1 : 2; }
  static constexpr u32 planes_offset(u32 version) {
    return 3 * kTableLevelCount + tables(version) * kTableSize;
  }
};
