// The swaps that wait to be shown. A swap is started, submitted and then queued. It leaves the queue when the pipe
// takes it or when it is dropped. The host is notified only after the queue is consistent, because it may call back.
//
//   start_swap -> (started) -> queue_swap -> (this list) -> take
//                         \                   \-> cancel_..., drop_..., purge_cancelled_swaps
//                          \-> refuse_swap
#pragma once
#include "display/framebuffer/swap_history.h"
#include "display/framebuffer/swap_reports.h"
#include "display/protocol/status.h"

namespace GXV {

class SwapQueue : public SwapList {
 public:
  SwapQueue(SwapHistory& history, SwapReports& reports) : history_(history), reports_(reports) {}

  // The following functions are for swaps that the host has started, but that are not queued yet.
  Ref<SwapRequest> start_swap(u64 client);
  SwapList& started() { return started_; }
  const SwapList& started() const { return started_; }
  // Removes a swap that can't be accepted; the submission reports this to the host.
  void refuse_swap(SwapRequest& request);
  // Unlike refuse_swap(), keeps the swap until it is cancelled, and marks it as refused.
  void mark_refused(SwapRequest& request);
  void queue_swap(SwapRequest& request);

  const Layer* last_queued_layer(u32 index) const;  // null if no queued swap changes the layer
  // Returns whether the next swap is due and its layers are ready. If frames have no presentation times, every swap is
  // due.
  bool is_next_due(bool has_times) const;
  static bool is_due(const SwapRequest& request, bool has_times);
  static bool intent_shows_frame(u32 intent);  // whether swaps with this intent show a frame

  // Cancels a swap. If it is being submitted, it is only marked, and the submission drops it.
  GXVStatus cancel_swap(u32 swap_id);
  GXVStatus cancel_temp_swap(u32 swap_id);  // cancels a swap that is not queued yet
  void cancel_all_started_swaps();          // called when the driver that would submit these swaps stops
  void cancel_swaps_from(u64 time);
  void drop_client_swaps(u64 client);
  void drop_swap(SwapRequest& request);

  // These functions are called when the next swap begins.
  void drop_superseded_swaps();  // drops swaps that the newest one replaces, if the newest one is ready
  void drop_late_swaps();        // drops swaps that are late and that the host has marked as droppable
  void purge_cancelled_swaps();
  // Returns the first swap in the queue that only applies settings and has become unnecessary, because the next frame
  // is ready and due soon, and applies these settings as well. Stores the ID of that frame's swap in `frame`. Returns
  // null if there is no such swap.
  SwapRequest* find_obsolete_swap(u32& frame) const;

 private:
  template <typename Condition>
  void drop_swaps(SwapStage stage, Condition condition);
  void cancel_and_release(SwapList& list, SwapRequest& request, SwapStage stage);
  void cancel_started_swap(SwapRequest& request);

  SwapHistory& history_;
  SwapReports& reports_;
  SwapList started_;
  u32 last_swap_id_ = 0;  // identifier of the last swap that was started
};

}  // namespace GXV
