#include "display/surfaces/surface_layout.h"

#include <gtest/gtest.h>

namespace {
using namespace GXV;

HostSurface surface(u32 format, SurfacePlane plane, SurfaceCompression compression = {}) {
  HostSurface surface{.plane_count = 1, .format = format};
  surface.planes[0] = plane;
  surface.has_planes = 1;
  surface.compression[0] = compression;
  surface.has_compression = compression.kind != 0;
  return surface;
}

TEST(SurfaceLayout, RequiresEnoughMemoryForTiledPlanes) {
  const auto plane = [](u32 width, u32 height, u32 row, u32 size, u8 tiling) {
    return SurfacePlane{.width = width,
                        .height = height,
                        .bytes_per_row = row,
                        .size = size,
                        .bytes_per_element = 4,
                        .tiling = tiling};
  };
  constexpr u32 kData = 1024 * 4096, kHeaders = 2 * 64 * 64;
  const SurfaceCompression gpu{.kind = SurfaceCompression::kGpu};
  const struct {
    const char* name;
    SurfacePlane plane;
    SurfaceCompression compression;
    bool is_good;
  } cases[] = {
      {"tiled", plane(100, 65, 512, 512 * 128, SurfacePlane::kTiled), {}, true},
      {"too small", plane(100, 65, 512, 512 * 127, SurfacePlane::kTiled), {}, false},
      {"rows between tiles", plane(100, 64, 500, 512 * 64, SurfacePlane::kTiled), {}, false},
      {"twiddled", plane(1000, 1000, 4096, kData, SurfacePlane::kTwiddled), {}, true},
      {"no power of two", plane(1000, 1000, 4000, kData, SurfacePlane::kTwiddled), {}, false},
      {"compressed", plane(1000, 1000, 4096, kData + kHeaders, SurfacePlane::kTwiddled), gpu, true},
      {"without room for headers", plane(1000, 1000, 4096, kData + kHeaders - 1, SurfacePlane::kTwiddled),
       gpu, false},
      {"headers astray",
       plane(1000, 1000, 4096, 2 * kData, SurfacePlane::kTwiddled),
       {.header_offset = 64, .kind = SurfaceCompression::kGpu},
       false},
  };
  for (const auto& [name, plane, compression, is_good] : cases)
    EXPECT_EQ(verify_kpw_surface(surface('BGRA', plane, compression), 0), is_good) << name;
}

TEST(SurfaceLayout, RequiresEnoughMemoryForCompressedTiles) {
  SurfaceCompression tiles{.tile_width = 32,
                           .tile_height = 32,
                           .header_bytes = 64,
                           .kind = SurfaceCompression::kTiles,
                           .row_pitch = 1920};
  constexpr u32 kSize = 60 * 34 * 1024 + 64 * 64 * 64;
  const auto verify = [&](u32 size) {
    return verify_uc_surface(
        surface('420v',
                {.width = 1920, .height = 1080, .size = size, .tiling = SurfacePlane::kCompressedTiles},
                tiles),
        0);
  };
  EXPECT_TRUE(verify(kSize));
  EXPECT_FALSE(verify(kSize - 1));
  tiles.row_pitch = 1919;
  EXPECT_FALSE(verify(kSize));
  EXPECT_EQ(compressed_tile_class('v2a8', 2), 1u);
  EXPECT_EQ(compressed_tile_class('BGRA', 1), kNoCompressedTileFormat);
}
}  // namespace
