// The host's description of a surface, which is a buffer with pixels.
#pragma once
#include <cstddef>
#include <cstring>
#include <iterator>

#include "common/types.h"

struct [[gnu::packed]] SurfacePlane {
  enum Tiling : u8 { kLinear = 0, kCompressed = 1, kTwiddled = 2, kTiled = 3, kCompressedTiles = 5 };

  u32 width, height, reserved;
  u32 offset;  // offset from the surface's address
  u32 bytes_per_row, size;
  u16 bytes_per_element;
  u8 reserved2[15];
  u8 tiling;
  u8 reserved3[38];
};
static_assert(sizeof(SurfacePlane) == 80);

// Returns whether surfaces of this format are sent to the panel without changes.
constexpr bool is_passthrough(u32 format) { return format >= '===1' && format <= '===3'; }

struct [[gnu::packed]] SurfaceCompression {
  enum Kind : u8 { kNone = 0, kLinear = 1, kGpu = 2, kTiles = 3, kLossyTiles = 4 };

  u32 tile_width, tile_height;
  u32 header_offset, data_offset;  // offsets from the surface's address
  u16 header_bytes;                // size of a tile's header
  u16 reserved;
  u32 tiles_across, tiles_down;
  u32 header_row;  // size of the headers for a row of tiles
  u8 kind;
  u8 flags, shift;
  u8 reserved2[4];
  u8 loss;  // compression loss, from 0 to 3
  u8 reserved3[7];
  u32 row_pitch;
  u8 reserved4;
};
static_assert(sizeof(SurfaceCompression) == 52);

struct [[gnu::packed]] HostSurface {
  enum TransferFunction : u8 { kSrgb = 13, kPerceptualQuantizer = 16 };

  u8 is_tiled;
  u8 reserved;
  // 0: the colours are multiplied by alpha. Since layers are blended in linear light, this means their light, not their
  // signal: white with an alpha of 0.5 is 0xBC, not 0x80. With any other value, the colours are not multiplied.
  // Alpha has no effect if the layer is the only one and covers the whole panel: it hides the background colour.
  u8 alpha_mode;
  u32 plane_count;  // 0: the surface has a single plane, which the fields below describe
  u8 reserved2[4];
  // Four characters, the first one in the highest byte, such as 'BGRA'; see display/surfaces/pixel_format.cpp
  u32 format;
  u8 matrix_code;
  u8 reserved3[3];
  u8 transfer_function, colour_space;
  u32 bytes_per_row;  // a multiple of 64
  u16 bytes_per_element;
  u8 reserved4[2];
  u32 offset;
  u32 width, height;
  u32 size;  // in bytes; at least `offset` + `bytes_per_row` * `height`
  u8 reserved5[8];
  u32 id;
  u8 record_a[24];
  u64 has_record_a;
  SurfacePlane planes[3];
  u64 has_planes;
  SurfaceCompression compression[3];
  u64 has_compression;
  // The brightness of the brightest content, and that of white. Their ratio shows how much brighter than white the
  // content can be. Unless the transfer function is PQ, the layer is dimmed by this ratio, as by
  // host_calls::set_dimming_factor.
  u32 brightest, reference;
  u8 reserved6[7];

  // Returns whether two surfaces differ only in their identifier, like two buffers that are displayed alternately.
  bool differs_only_in_id(const HostSurface& other) const {
    constexpr std::size_t kId = offsetof(HostSurface, id), kRest = offsetof(HostSurface, record_a);
    return std::memcmp(this, &other, kId) == 0 &&
           std::memcmp(record_a, other.record_a, sizeof other - kRest) == 0;
  }
  float peak_to_white_ratio() const {  // ratio of the brightest content to white
    return brightest && reference ? static_cast<float>(brightest) / static_cast<float>(reference) : 1;
  }
  // Returns whether the surface has the colour space of the panel, so that its colours need no conversion.
  bool has_panel_gamut() const { return colour_space == 12; }
  u32 used_plane_count() const { return has_planes && plane_count ? plane_count : 1; }
  // If the surface has no descriptions of its planes, returns the surface itself as plane 0.
  SurfacePlane plane(u32 index) const {
    if (has_planes && index < plane_count && index < std::size(planes)) return planes[index];
    if (index) return {};
    return {.width = width,
            .height = height,
            .offset = offset,
            .bytes_per_row = bytes_per_row,
            .size = size,
            .bytes_per_element = bytes_per_element};
  }
  const SurfaceCompression* plane_compression(
      u32 plane) const {  // returns null if the plane is not compressed
    return has_compression && plane < std::size(compression) ? &compression[plane] : nullptr;
  }
  u8 compression_kind(u32 plane) const {
    const SurfaceCompression* const record = plane_compression(plane);
    return record ? record->kind : u8{SurfaceCompression::kNone};
  }
};
static_assert(sizeof(HostSurface) == 516);
