// Reports swaps to the host's driver, each once and in order. While the host is asleep in always-on mode, the reports
// are stored.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "display/surfaces/swap_request.h"

namespace GXV {

class SwapReports {
 public:
  explicit SwapReports(std::function<bool()> is_host_asleep) : is_host_asleep_(std::move(is_host_asleep)) {}

  void set_completion_value(u64 value);  // stores a value that the next report of any swap passes to the host
  // Reports a complete swap, with the size of the display and the pipe's records of the swap's frames.
  void report_completed(const SwapRequest& request, bool is_shown, u32 width, u32 height,
                        std::span<const SwapInfoBlobV2> infos);
  // Stores the identifier of a dropped swap until `send_stored_reports` reports it.
  void add_dropped_swap(const SwapRequest& request);
  void send_stored_reports();  // sends stored reports, unless the host is asleep
  bool defer_swap_reports() const { return is_host_asleep_(); }

 private:
  struct StoredReport {
    u32 swap_id;
    bool is_dropped;
    SwapReport report;
  };

  void report_frame(u32 swap_id, bool is_shown, const SwapReport& report,
                    std::span<const SwapInfoBlobV2> infos);
  static void send_swap_reports(std::span<const StoredReport> swaps);

  const std::function<bool()> is_host_asleep_;
  std::vector<StoredReport> stored_;
  SwapReport next_report_{};
  SwapCompletion done_{};  // too large for the stack
};

}  // namespace GXV
