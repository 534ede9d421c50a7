#include "sense/touch/clean/frames.h"
#include "sense/touch/frame_kernel/frame_kernel.h"

void denoise_frame(const CleanGlassGeometry& geometry, s16 (&nodes)[kCleanGlassNodeCount]) {
  constexpr s32 kLargeGlass = 500;
  denoise_frame(kFrameDenoisingWeights[geometry.row.value < kLargeGlass], nodes);
}
