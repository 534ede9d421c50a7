// Checks whether the planes of a tiled or compressed surface have the layout that the hardware reads, and are large
// enough. Errors are logged.
#pragma once
#include <bit>

#include "display/protocol/surface.h"

namespace GXV {

// The tiles that the GPU writes contain 16 KB, with a similar number of rows and columns. These functions return the
// binary logarithms of the number of elements in a tile and of the number of its rows.
constexpr u32 gpu_tile_element_count_log2(u32 bytes_per_element) {
  constexpr u32 kTileBytes = 16384;
  return bytes_per_element ? static_cast<u32>(std::bit_width(kTileBytes / bytes_per_element - 1)) : 0;
}
constexpr u32 gpu_tile_row_count_log2(u32 bytes_per_element) {
  return (gpu_tile_element_count_log2(bytes_per_element) + 1) / 2;
}

struct GpuBlockCounts {  // size of a plane, measured in the GPU's compression blocks
  u32 across, down;
};
GpuBlockCounts gpu_block_counts(const SurfacePlane& plane);

// Checks a twiddled or tiled plane that was drawn by the GPU.
bool verify_kpw_surface(const HostSurface& surface, u32 plane);
bool verify_uc_surface(const HostSurface& surface, u32 plane);  // checks a plane of compressed tiles

constexpr u32 kNoCompressedTileFormat = 27;
u32 compressed_tile_class(u32 code, u32 plane);

}  // namespace GXV
