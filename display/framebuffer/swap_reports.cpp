#include "display/framebuffer/swap_reports.h"

#include <algorithm>
#include <memory>

#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

namespace GXV {

void SwapReports::set_completion_value(u64 value) {
  next_report_.completion_value = value;
  next_report_.has_completion_value = true;
}

void SwapReports::report_completed(const SwapRequest& request, bool is_shown, u32 width, u32 height,
                                   std::span<const SwapInfoBlobV2> infos) {
  const GXVSwap& swap = request.swap;
  const bool is_hosts = swap.intent == kHostFrame || swap.intent == kFrameForIdleCache;
  if (!is_hosts && is_host_asleep_()) return;
  SwapReport report = std::exchange(next_report_, {});
  report.is_idle_cache = swap.intent == kFrameForIdleCache;
  if (!link_calls_allowed || swap.wants_no_report) return;
  if (is_hosts) {
    report_frame(swap.swap_id, is_shown, report, infos);
    return;
  }
  if (swap.intent == kShowDefaultPicture || swap.intent == kShowSecondDefaultPicture ||
      swap.intent == kBlankFrame)
    call_host(driver_calls::own_swap_done, swap.swap_id, is_shown, swap.intent, width, height);
  if (const u64 value = report.completion_value; report.has_completion_value)
    call_host(driver_calls::completion_value, static_cast<u32>(value), false, static_cast<u32>(value >> 32),
              true);
}

void SwapReports::report_frame(u32 swap_id, bool is_shown, const SwapReport& report,
                               std::span<const SwapInfoBlobV2> infos) {
  if (is_host_asleep_()) {
    stored_.push_back({swap_id, !is_shown, report});
    return;
  }
  send_stored_reports();
  trace(TraceCode::report_sent, swap_id);
  done_.swap_id = swap_id;
  done_.is_shown = is_shown;
  done_.report = report;
  done_.info_count = static_cast<u32>(infos.size());
  std::ranges::copy(infos, done_.infos);
  call_host(driver_calls::swap_done, done_);
  trace(TraceCode::report_answered);
}

void SwapReports::add_dropped_swap(const SwapRequest& request) {
  if (!link_calls_allowed || request.swap.wants_no_report) return;
  stored_.push_back({request.swap.swap_id, true, {}});
}

// Sends the stored reports. They are removed from `stored_` first, because the host may drop further swaps during
// these calls, which adds new reports.
void SwapReports::send_stored_reports() {
  if (stored_.empty() || is_host_asleep_()) return;
  const std::vector<StoredReport> all = std::exchange(stored_, {});
  for (auto next = all.begin(); next != all.end();) {
    if (next->is_dropped) {
      call_host(driver_calls::swap_dropped, (next++)->swap_id);
      continue;
    }
    const auto most = std::min<std::ptrdiff_t>(all.end() - next, SwapCompletionBatch::kMaxSwaps);
    const auto end =
        std::find_if(next, next + most, [](const StoredReport& swap) { return swap.is_dropped; });
    send_swap_reports({next, end});
    next = end;
  }
}

void SwapReports::send_swap_reports(std::span<const StoredReport> swaps) {
  const auto done = std::make_unique<SwapCompletionBatch>();
  for (const auto& [swap_id, is_dropped, report] : swaps) {
    done->swap_ids[done->count] = swap_id;
    done->flags[done->count] = true;
    done->reports[done->count++] = report;
  }
  done->reserved = 1;
  // The host's answer is not used, but needs memory. It is too large for the stack, so it overwrites the record, which
  // has been sent by then.
  const std::span record(reinterpret_cast<u8*>(done.get()), sizeof *done);
  static_cast<void>(link_rpc_call(driver_calls::swaps_done.selector, record,
                                  record.first(driver_calls::swaps_done.kOutputSize)));
}

}  // namespace GXV
