// The frames that were programmed last. The hardware identifies a frame by its index in this ring.
#pragma once
#include <array>
#include <span>

#include "display/surfaces/swap_request.h"

namespace GXV {

class FrameRing {
 public:
  static constexpr u32 kCapacity = 16;

  // `last_frame` is the last frame that the hardware has received.
  void restart(u32 last_frame) { head_ = tail_ = (last_frame + 1) % kCapacity; }
  FrameRecord& add(const SwapRequest& request, u32 frame_counter_mask);
  // Removes the last frame, which never reached the hardware.
  void drop_last_frame() { head_ = (head_ + kCapacity - 1) % kCapacity; }
  // Creates a record that is not stored in the ring.
  static FrameRecord init_frame_record(const SwapRequest& request, u32 frame_counter_mask);

  // Removes the frames up to the frame of this swap. Calls `report` for frames whose records the host has requested.
  template <typename Report>
  void pop_until(u32 swap_id, Report report) {
    while (tail_ != head_) {
      const FrameRecord& frame = frames_[tail_];
      tail_ = (tail_ + 1) % kCapacity;
      if (frame.frame_counter_mask && frame.intent == kHostFrame) report(frame);
      if (frame.swap_id == swap_id) return;
    }
  }

 private:
  std::array<FrameRecord, kCapacity> frames_{};
  u32 head_ = 1, tail_ = 1;  // index of the next frame, and of the oldest frame that was not reported
};

}  // namespace GXV
