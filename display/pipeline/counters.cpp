// What the pipe's blocks count in a frame, for a host that wants to know.
#include <algorithm>

#include "display/pipeline/pipe.h"

namespace GXV {

void UPPipe::enable_counters(const std::array<u32, kCounters>& wanted) {
  counter_mask_ = 0;
  for (u32 i = 0; i < kCounters; ++i) counter_mask_ |= u32{wanted[i] != 0} << i;
  for (UPBlock_GenPipe_v2& plane : planes_) plane.hold(wanted[0] + wanted[1] + wanted[2] != 0);
  blend_.hold(wanted[3] != 0);
  colour_manager_.hold(wanted[4] != 0);
  config_.hold(wanted[5] != 0);
}

u32 UPPipe::read_block_status(u32 kind, u32 index) {
  switch (kind) {
    case 0:
    case 1:
    case 2: return index < kPlanes ? planes_[index].read_status() : 0;
    case 3: return blend_.read_status();
    case 4: return colour_manager_.read_status();
    case 5: return config_.read_config_status();
    default: return 0;
  }
}

void UPPipe::set_host_fraction(double rest) {
  constexpr double kMost = ~0u;
  host_percentage_ = static_cast<u32>(std::clamp((1 - rest) * 100, 0.0, kMost));
}

void UPPipe::fill_swap_info(SwapInfoBlobV2& info, bool is_current) {
  info.frame.shown_time = frame_start_;
  if (!info.frame.counter_mask) return;
  for (u32 i = 0; i < 6; ++i) info.counters[i] = read_block_status(i, i < 3 ? info.frame.planes[i] : 0);
  info.counters[10] = host_percentage_;
  if (!is_current) return;
  info.blend_counter = info.counters[3];
  info.configuration_counter = info.counters[5];
}

}  // namespace GXV
