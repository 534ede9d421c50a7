#include "display/framebuffer/swap_reports.h"

#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "kernel/host/crashlog.h"

namespace GXV {

void SwapReports::set_completion_value(u64 value) {
  next_.completion_value = value;
  next_.has_completion_value = true;
}

void SwapReports::completed(const SwapRequest& request, bool is_shown, bool hold_back, u32 width,
                            u32 height) {
  const GXVSwap& swap = request.swap;
  SwapReport report = std::exchange(next_, {});
  report.is_idle_cache = swap.intent == kIdleCache;
  if (!link_calls_allowed || swap.wants_no_report) return;
  switch (swap.intent) {
    case kFrame:
    case kIdleCache: return frame_completed(swap, is_shown, hold_back, report);
    case kShowDefault:
    case kShowSecondDefault:
    case kBlankFrame:
      call_host(driver_calls::own_swap_done, swap.swap_id, is_shown, swap.intent, width, height);
  }
  if (const u64 value = report.completion_value; report.has_completion_value)
    call_host(driver_calls::completion_value, static_cast<u32>(value), false, static_cast<u32>(value >> 32),
              true);
}

void SwapReports::frame_completed(const GXVSwap& swap, bool is_shown, bool hold_back,
                                  const SwapReport& report) {
  if (hold_back || held_back_.count) return this->hold_back(swap.swap_id, report);
  trace(0x3180'044D, swap.swap_id);
  done_.swap_id = swap.swap_id;
  done_.is_shown = is_shown;
  done_.report = report;
  call_host(driver_calls::swap_done, done_);
  trace(0x3180'044E);
}

void SwapReports::hold_back(u32 swap_id, const SwapReport& report) {
  const u32 count = held_back_.count;
  if (count == SwapsDone::kMost) KSQ_abort("GXV: Defer swap complete limit exceeded %d\n", count);
  held_back_.swap_ids[count] = swap_id;
  held_back_.flags[count] = true;
  held_back_.reports[count] = report;
  held_back_.count = count + 1;
}

void SwapReports::batched_swap_complete_ap_gated() {
  for (const u32 swap_id : std::exchange(dropped_, {})) call_host(driver_calls::swap_dropped, swap_id);
  if (!held_back_.count) return;
  held_back_.reserved = 1;
  // The answer, other numbers for the swaps, has no meaning and would be too large for the stack.
  const std::span record(reinterpret_cast<u8*>(&held_back_), sizeof held_back_);
  static_cast<void>(link_rpc_call(driver_calls::swaps_done.selector, record,
                                  record.first(driver_calls::swaps_done.kOutput)));
  held_back_ = {};
}

void SwapReports::dropped(const SwapRequest& request, bool hold_back) {
  if (!link_calls_allowed || request.swap.wants_no_report) return;
  if (hold_back) return dropped_.push_back(request.swap.swap_id);
  call_host(driver_calls::swap_dropped, request.swap.swap_id);
}

}  // namespace GXV
