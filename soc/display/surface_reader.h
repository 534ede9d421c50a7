// Reads the pixels of a surface's plane in the way in which the display pipe does it. The format is a word from the
// pipe's registers.
#pragma once
#include <cstddef>
#include <span>

#include "common/fields.h"
#include "soc/display/light.h"

namespace soc {

union SurfaceFormat {
  u32 word = 0;
  Field32<0, 1> tiling;  // 0: rows, 2: twiddled, 3: twiddled tiles
  Bit32<2> is_turned;    // rotated counter-clockwise by a quarter turn, before mirroring
  Bit32<3> is_mirrored;
  Bit32<4> is_upside_down;
  Field32<13, 20> selectors;  // which component of the surface is used for blue, green, red and alpha
  Bit32<21> is_rgb;
  Bit32<23> has_two_planes;
  Field32<24, 25> element_size;
  Field32<26, 27> definition;
  Bit32<28> is_tight;
  Bit32<30> is_compressed;
};

class SurfacePlaneReader {
 public:
  struct Layout {
    // For surfaces that are compressed row by row, this is the size of the headers for a row of tiles.
    u32 bytes_per_row;
    u32 width_bits, height_bits;  // binary logarithms of the size of a twiddled surface
    u32 header_bytes;             // size of the header of a compressed tile
  };
  // The compressed format is unknown, so this model can only read tiles that are stored uncompressed. Their headers are
  // 0.
  SurfacePlaneReader(SurfaceFormat format, bool is_second, Layout layout, std::span<const std::byte> memory,
                     std::span<const std::byte> headers);

  // Returns a pixel. If the surface is not RGB, the first plane returns luma in the first component, and the second
  // plane returns the colour differences in the other two.
  Pixel read(u32 x, u32 y) const;

 private:
  Pixel read_rgb(u64 offset) const;
  // Reads a component; the components of a row follow each other without gaps.
  float component(u64 row, u64 index) const;
  u64 tiled_pixel_offset(u32 x, u32 y) const;
  u64 pixel_offset(u32 x, u32 y) const;
  std::span<const std::byte> bytes(u64 offset, u64 size) const;

  const SurfaceFormat format_;
  const bool is_second_;
  const Layout layout_;
  const std::span<const std::byte> memory_, headers_;
  u32 element_bytes_ = 0;
  std::array<u8, 4> sources_{};
};

}  // namespace soc
