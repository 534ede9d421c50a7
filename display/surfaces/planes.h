// Calculates the positions of a surface's planes, as a layer pipe reads them. Positions are offsets in the surface.
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PlanePlace {
  u32 bytes_per_row = 0;
  u64 start = 0, end = 0;
  u64 header_start = 0, header_end = 0;  // position of the headers of a compressed plane
};

// Returns false if this plane and the following ones are unknown.
bool figure_pix_size(const HostSurface& surface, u32 plane, PlanePlace& place);

// Returns the register for a plane that is compressed by rows.
u32 header_control(const SurfaceCompression& record);
u32 twiddled_sides(const HostSurface& surface, u32 plane);  // width and height, rounded up to powers of two

}  // namespace GXV
