// Writes events to the host's trace while a frame programs each block. They show how much time each block needs.
#pragma once
#include "display/library/trace.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

enum class TracedBlock : u32 {
  abg = 0,
  light = 1,
  burn_in = 2,
  blender = 3,
  histogram = 4,
  colour_manager = 5,
  configuration = 6,
  dither = 7,
  first_layer = 8,
  second_layer = 9,
  pixel_compensation = 15,
  prc = 16,
  curves = 17,
  subpixels = 19,
  timing_generator = 21,
  white_point = 22,
  headroom = 23
};

struct BlockTrace : TracedScope {
  BlockTrace(TracedBlock block, const SwapRequest& request)
      : TracedScope(TraceCode::pipe_block_begin, static_cast<u32>(block), +request.swap.swap_id) {}
};

}  // namespace GXV
