// Whether the planes of a surface that is not plain rows are laid out as the hardware reads them, and as large as they have
// to be. What is wrong is logged.
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

bool verify_kpw_surface(const HostSurface& surface, u32 plane);  // twiddled or tiled, as the GPU draws
bool verify_uc_surface(const HostSurface& surface, u32 plane);   // compressed tiles

constexpr u32 kNoTileClass = 27;
u32 compressed_tile_class(u32 code, u32 plane);

}  // namespace GXV
