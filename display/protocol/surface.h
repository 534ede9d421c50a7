// What the host says of a buffer with pixels.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] SurfacePlane {
  u32 width, height, reserved;
  u32 offset;  // from the surface's address
  u32 bytes_per_row, size;
  u16 bytes_per_element;
  u8 reserved2[15];
  u8 tiling;
  u8 reserved3[38];
};
static_assert(sizeof(SurfacePlane) == 80);

// The formats of surfaces that go to the panel as they are.
constexpr bool is_passthrough(u32 format) { return format >= '===1' && format <= '===3'; }

struct [[gnu::packed]] HostSurface {
  u8 is_tiled;
  u8 reserved;
  u8 alpha_mode;
  u32 plane_count;  // 0: one plane, which the fields below describe
  u8 reserved2[4];
  u32 format;  // four characters, the first one on top
  u8 matrix_code;
  u8 reserved3[3];
  u8 transfer_function, colour_space;
  u32 bytes_per_row;
  u16 bytes_per_element;
  u8 reserved4[2];
  u32 offset;
  u32 width, height;
  u32 size;
  u8 reserved5[8];
  u32 id;
  u8 record_a[24];
  u64 has_record_a;
  SurfacePlane planes[3];
  u64 has_planes;
  u8 compression[3][52];
  u64 has_compression;
  u8 reserved6[15];

  // Of the first plane, where planes are described.
  struct Figures {
    u32 width, height, bytes_per_row, size;
  };
  Figures figures() const {
    const SurfacePlane& plane = planes[0];
    if (has_planes && plane_count) return {plane.width, plane.height, plane.bytes_per_row, plane.size};
    return {width, height, bytes_per_row, size};
  }
};
static_assert(sizeof(HostSurface) == 516);
