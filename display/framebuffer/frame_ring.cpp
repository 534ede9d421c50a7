#include "display/framebuffer/frame_ring.h"

namespace GXV {

FrameRecord FrameRing::init_frame_record(const SwapRequest& request, u32 frame_counter_mask) {
  const GXVSwap& swap = request.swap;
  return {.submit_time = request.submit_time,
          .presentation_time = swap.presentation_time,
          .swap_id = swap.swap_id,
          .frame_counter_mask = frame_counter_mask,
          .intent = swap.intent};
}

FrameRecord& FrameRing::add(const SwapRequest& request, u32 frame_counter_mask) {
  const u32 index = head_;
  head_ = (head_ + 1) % kCapacity;
  frames_[index] = init_frame_record(request, frame_counter_mask);
  frames_[index].frame_index = static_cast<u8>(index);
  return frames_[index];
}

}  // namespace GXV
