// What the host's driver is told of its swaps, once each. While it sleeps in the always-on mode, reports are held back,
// and sent together when it is back.
#pragma once
#include <span>
#include <vector>

#include "display/framebuffer/swap_request.h"

namespace GXV {

class SwapReports {
 public:
  // Of the swap that ends next, before its end: where the pipe's notes of its frames go, and how many there are.
  std::span<SwapInfoBlobV2> infos() { return done_.infos; }
  void set_info_count(u32 count) { done_.info_count = count; }

  void set_completion_value(u64 value);  // goes out with the next report, whichever swap it is of
  void completed(const SwapRequest& request, bool is_shown, bool hold_back, u32 width, u32 height);
  void dropped(const SwapRequest& request, bool hold_back);
  void batched_swap_complete_ap_gated();  // what was held back

 private:
  void frame_completed(const GXVSwap& swap, bool is_shown, bool hold_back, const SwapReport& report);
  void hold_back(u32 swap_id, const SwapReport& report);

  SwapReport next_{};
  SwapDone done_{};  // too large for a stack, as is the next one
  SwapsDone held_back_{};
  std::vector<u32> dropped_;  // and held back
};

}  // namespace GXV
