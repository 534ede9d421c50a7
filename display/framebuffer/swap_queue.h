// Swaps until their turn: one is started, submitted, and then has its place among those that are to be shown. It leaves when
// the pipe takes it, or is dropped; the host hears of that once all is in order, as it may call back.
//
//   start -> (started) -> queue -> (this list) -> take
//                    \              \-> cancel_..., drop_..., purge_cancelled_swaps
//                     \-> refuse
#pragma once
#include "display/framebuffer/swap_history.h"
#include "display/framebuffer/swap_reports.h"
#include "display/protocol/status.h"

namespace GXV {

class SwapQueue : public SwapList {
 public:
  SwapQueue(SwapHistory& history, SwapReports& reports) : history_(history), reports_(reports) {}

  // Until it is queued
  Ref<SwapRequest> start(u64 client);
  SwapList& started() { return started_; }
  const SwapList& started() const { return started_; }
  void refuse(SwapRequest& request);  // whoever submits it hears of that
  void leave(SwapRequest& request);   // the same, but it stays until it is cancelled
  void queue(SwapRequest& request);

  const Layer* last_layer(u32 index) const;  // null: all leave it as it is
  bool is_next_due(bool has_times) const;    // and has all that it shows. Without times every swap is due.
  static bool is_due(const SwapRequest& request, bool has_times);
  static bool is_frame(u32 intent);  // a swap that puts one on the glass

  // One that is just being submitted is given up by whoever submits it.
  GXVStatus cancel_swap(u32 swap_id);
  GXVStatus cancel_temp_swap(u32 swap_id);  // only one that is not in the queue
  void cancel_swaps_from(u64 time);
  void drop_client_swaps(u64 client);
  void drop_swap(SwapRequest& request);

  // As the next one begins
  void drop_superseded_swaps();  // by the last one, if that is ready
  void drop_late_swaps();        // which the host can do without
  void purge_cancelled_swaps();
  SwapRequest* find_obsolete_swap(
      u32& frame) const;  // that says no more than the frame behind it, soon to be shown

 private:
  template <typename Condition>
  void drop_swaps(SwapStage stage, Condition condition);
  void give_up(SwapList& list, SwapRequest& request, SwapStage stage);
  void cancel_started(SwapRequest& request);

  SwapHistory& history_;
  SwapReports& reports_;
  SwapList started_;
  u32 last_swap_id_ = 0;  // that was started
};

}  // namespace GXV
