// Reports completed swaps to the host.
#include "display/framebuffer/gexpo.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

void Gexpo::report_completed_swap(const GXV::SwapRequest& request, bool is_shown,
                                  const GXV::SwapInfos& infos) {
  const GXVSwap& swap = request.swap;
  if (is_shown) frames_.count(swap.refresh_mode, swap.refresh_value);
  if (is_shown && swap.intent == kHostFrame) keeps_frame_on_screen_ = swap.keeps_frame_on_screen != 0;
  report_frame_persistence();
  reports_.report_completed(request, is_shown, width_, height_, infos);
  UPWorkloop::commandWakeup(&swap_queue_);
}

void Gexpo::report_frame_persistence() {
  if (!link_calls_allowed || reports_.defer_swap_reports()) return;
  if (std::exchange(reported_keeps_frame_on_screen_, keeps_frame_on_screen_) != keeps_frame_on_screen_)
    call_host(driver_calls::keeps_frame_on_screen, keeps_frame_on_screen_);
}
