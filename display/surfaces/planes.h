// Calculates where the planes of a surface are in memory, so that the pipe can read them. Positions are offsets from
// the surface's address.
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PlanePosition {
  u32 bytes_per_row = 0;
  u64 start = 0, end = 0;
  u64 header_start = 0, header_end = 0;  // position of the headers of a compressed plane
};

// Stores the position of a plane in `position`. Returns false if the positions of this plane and the following ones are
// unknown.
bool compute_plane_position(const HostSurface& surface, u32 plane, PlanePosition& position);

// Returns the register value that describes the headers of a plane that is compressed row by row.
u32 compression_header_control_word(const SurfaceCompression& record);
// Returns a register value with the binary logarithms of width and height.
u32 twiddled_size_exponents(const HostSurface& surface, u32 plane);

}  // namespace GXV
