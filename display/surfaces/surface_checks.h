// Checks whether the hardware can read a surface with the memory layout that the host has specified. Errors are logged.
#pragma once
#include "display/surfaces/swap_request.h"

namespace GXV {

// Limits for the visible part of a surface, in pixels.
constexpr u32 kMaxSourceWidth = 576, kMaxSourceHeight = 4096,
              kMaxSourcePixels = kMaxSourceWidth * kMaxSourceHeight;

constexpr u32 kMaxCompressedSize = 0x200'0000;  // size of the largest compressed plane, in bytes
constexpr u32 kRowAlignment = 64;               // alignment of rows and planes
constexpr char kSurfaceLogPrefix[] = "bool GXV::UPPipePYX_Vx10::verify_surfaces(GXV::SwapRequest *)";

constexpr bool has_swapped_axes(const Layer& layer) { return layer.rotation == 1 || layer.rotation == 3; }

bool verify_surface(const Layer& layer, u32 index);        // checks the surface of a visible layer
bool has_pixels_over_32_bits(const HostSurface& surface);  // returns whether a pixel has more than 32 bits

}  // namespace GXV
