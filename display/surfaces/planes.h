// Where a surface's planes lie, as a layer pipe reads them. Places are offsets in the surface.
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PlanePlace {
  u32 bytes_per_row = 0;
  u64 start = 0, end = 0;
  u64 header_start = 0, header_end = 0;  // of a compressed plane
};

// False: nothing is known of this plane, nor of those behind it.
bool figure_pix_size(const HostSurface& surface, u32 plane, PlanePlace& place);

u32 header_control(const SurfaceCompression& record);       // of a plane that is compressed row by row
u32 twiddled_sides(const HostSurface& surface, u32 plane);  // the powers of two that contain them

}  // namespace GXV
