// Reads the pixels of a surface's plane as described by the display pipe's format word.
#pragma once
#include <cstddef>
#include <span>

#include "common/fields.h"
#include "soc/display/light.h"

namespace soc {

union SurfaceFormat {
  u32 word = 0;
  Field32<0, 1> tiling;  // 0: rows, 2: twiddled, 3: twiddled tiles
  Bit32<2> is_turned;    // counter-clockwise, before mirroring
  Bit32<3> is_mirrored;
  Bit32<4> is_upside_down;
  Field32<13, 20> selectors;  // sources of blue, green, red and alpha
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
    u32 bytes_per_row;            // for surfaces that are compressed row by row: bytes of headers
    u32 width_bits, height_bits;  // side lengths of a twiddled surface
    u32 header_bytes;             // per compressed tile
  };
  // The compression format is unknown. Only tiles that are stored uncompressed, which have headers of 0, can be read.
  SurfacePlaneReader(SurfaceFormat format, bool is_second, Layout layout, std::span<const std::byte> memory,
                     std::span<const std::byte> headers);

  // RGB formats: a pixel; otherwise luma in the first component, or the colour differences.
  Pixel read(u32 x, u32 y) const;

 private:
  Pixel read_rgb(u64 place) const;
  float component(u64 row, u64 index) const;  // components are packed without gaps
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
