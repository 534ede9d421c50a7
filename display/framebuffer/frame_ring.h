// The frames that were programmed last. A frame is known to the hardware by its place here.
#pragma once
#include <array>
#include <span>

#include "display/surfaces/swap_request.h"

namespace GXV {

class FrameRing {
 public:
  static constexpr u32 kFrames = 16;

  void restart(u32 last_frame) { head_ = tail_ = (last_frame + 1) % kFrames; }  // that the hardware has had
  FrameRecord& add(const SwapRequest& request, u32 counter_mask);
  void take_back() { head_ = (head_ + kFrames - 1) % kFrames; }  // the last one, which the hardware never had
  static FrameRecord init_frame_record(const SwapRequest& request, u32 counter_mask);  // of none

  // Gives the frames up to that of a swap, those of frames that the host wants to hear of, to `report`.
  template <typename Report>
  void take_until(u32 swap_id, Report report) {
    while (tail_ != head_) {
      const FrameRecord& frame = frames_[tail_];
      tail_ = (tail_ + 1) % kFrames;
      if (frame.counter_mask && frame.intent == kFrame) report(frame);
      if (frame.swap_id == swap_id) return;
    }
  }

 private:
  std::array<FrameRecord, kFrames> frames_{};
  u32 head_ = 1, tail_ = 1;  // the next one, and the oldest that nobody has reported
};

}  // namespace GXV
