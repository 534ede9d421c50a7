// What a plane of a surface means, byte by byte, as the display pipe's format word says it.
#pragma once
#include <cstddef>
#include <span>

#include "common/fields.h"
#include "soc/display/light.h"

namespace soc {

union SurfaceFormat {
  u32 word = 0;
  Field32<0, 1> tiling;  // 0: rows, 2: twiddled, 3: twiddled in tiles
  Bit32<2> is_turned;    // counter-clockwise, before it is mirrored
  Bit32<3> is_mirrored;
  Bit32<4> is_upside_down;
  Field32<13, 20> selectors;  // where blue, green, red and alpha come from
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
    u32 bytes_per_row;            // of headers, if tiles are compressed row by row
    u32 width_bits, height_bits;  // of a twiddled surface's sides
    u32 header_bytes;             // of such a tile
  };
  // How tiles are compressed nobody has said; those that are not begin with a header of 0, and they can be read.
  SurfacePlaneReader(SurfaceFormat format, bool is_second, Layout layout, std::span<const std::byte> memory,
                     std::span<const std::byte> headers);

  Pixel read(u32 x, u32 y) const;  // an element: red, green, blue; luma in the first; or its differences

 private:
  Pixel read_rgb(u64 place) const;
  float component(u64 row, u64 index) const;  // of bits that lie behind each other
  u64 place_in_tiles(u32 x, u32 y) const;
  u64 place_of(u32 x, u32 y) const;
  std::span<const std::byte> bytes(u64 place, u64 size) const;

  const SurfaceFormat format_;
  const bool is_second_;
  const Layout layout_;
  const std::span<const std::byte> memory_, headers_;
  u32 element_bytes_ = 0;
  std::array<u8, 4> sources_{};
};

}  // namespace soc
