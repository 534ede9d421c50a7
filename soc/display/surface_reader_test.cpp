#include "soc/display/surface_reader.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace {
// The host can specify an address without memory for the headers of a compressed plane.
TEST(SurfacePlaneReader, ThrowsIfTheHeadersOfACompressedPlaneAreMissing) {
  constexpr u32 kRowsOfTiles = 1, kRgb = 1;
  soc::SurfaceFormat format;
  format.tiling = kRowsOfTiles;
  format.is_rgb = kRgb;
  const std::vector<std::byte> memory(4096);
  const soc::SurfacePlaneReader reader(format, false, {.bytes_per_row = 4, .header_bytes = 4}, memory, {});
  EXPECT_THROW(reader.read(0, 0), std::runtime_error);
}
}  // namespace
