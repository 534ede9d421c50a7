// The arrangement of a display whose picture consists of several tiles. It is reported to the transmitters.
#pragma once
#include <array>

#include "common/types.h"

struct SinkTopology {
  enum Flag : u32 { kEnumerated = 1, kTiled = 2 };
  enum TileFlag : u32 { kSingleEnclosure = 1, kHasBezels = 2, kFillsDisplayAlone = 4 };
  struct AxisValues {
    u32 across, down;
  };
  static constexpr u32 kNoVendor = 0xFF'FFFF;

  u32 flags = 0, tile_flags = 0;
  std::array<u16, 4> bezels{};
  u32 vendor = kNoVendor;
  u16 product = 0, unused = 0;
  u32 serial = 0;
  AxisValues tile_size{}, tiles{}, size{}, location{};
  u32 unused2 = 0;

  bool is_tiled() const { return flags & kTiled; }
};
static_assert(sizeof(SinkTopology) == 64);
