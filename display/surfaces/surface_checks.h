// Whether the hardware can read a surface as it lies in memory. What is wrong is logged.
#pragma once
#include "display/surfaces/swap_request.h"

namespace GXV {

// Of the part of a surface that a layer shows.
constexpr u32 kWidestSource = 576, kHighestSource = 4096, kMostSourcePixels = kWidestSource * kHighestSource;

constexpr u32 kLargestCompressed = 0x200'0000;  // bytes
constexpr u32 kRowAlignment = 64;               // of rows and planes
constexpr char kSurfaceCheck[] = "bool GXV::UPPipePYX_Vx10::verify_surfaces(GXV::SwapRequest *)";

constexpr bool is_turned(const Layer& layer) { return layer.rotation == 1 || layer.rotation == 3; }

bool verify_surface(const Layer& layer, u32 index);  // of a layer that is shown
bool is_wide(const HostSurface& surface);            // more than 32 bits for a pixel

}  // namespace GXV
