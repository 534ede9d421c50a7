// Whether the planes of a surface that is not plain rows are laid out as the hardware reads them, and as large as they have
// to be. What is wrong is logged.
#pragma once
#include <bit>

#include "display/protocol/surface.h"

namespace GXV {

// The GPU's tiles hold 16 KB of elements, in about as many rows as columns. Both are given as powers of two.
constexpr u32 gpu_tile_bits(u32 bytes_per_element) {
  constexpr u32 kTileBytes = 16384;
  return bytes_per_element ? static_cast<u32>(std::bit_width(kTileBytes / bytes_per_element - 1)) : 0;
}
constexpr u32 gpu_tile_row_bits(u32 bytes_per_element) { return (gpu_tile_bits(bytes_per_element) + 1) / 2; }

struct GpuBlocks {  // that it compresses
  u32 across, down;
};
GpuBlocks gpu_blocks(const SurfacePlane& plane);

bool verify_kpw_surface(const HostSurface& surface, u32 plane);  // twiddled or tiled, as the GPU draws
bool verify_uc_surface(const HostSurface& surface, u32 plane);   // compressed tiles

constexpr u32 kNoTileClass = 27;
u32 compressed_tile_class(u32 code, u32 plane);

}  // namespace GXV
