// Shows one swap at a time. The pipe receives the frame of the swap and reports when the frame is displayed. If this
// report is missing for too long, the frame is given up. In both cases the swap is complete, which is reported to the
// host:
//
//   begin -> program_pipe_gated -> frame_done -> displayed
//        \                    \-> on_frame_timeout
//         \-> surface_complete(false)
//
// `displayed` contains the displayed content until another swap replaces it.
#pragma once
#include <vector>

#include "display/framebuffer/frame_ring.h"
#include "display/framebuffer/swap_history.h"
#include "display/library/event_monitor.h"
#include "display/protocol/status.h"
#include "display/surfaces/displayed_data.h"

namespace GXV {

// Records of a swap's frames for the host. Usually empty, because the host has to enable them.
using SwapInfos = std::vector<SwapInfoBlobV2>;

class SwapPresenter {
 public:
  class Display {
   public:
    virtual GXVStatus program_swap(SwapRequest& request, u32 frame_index, u8 (&planes)[4]) = 0;
    // Called when a frame has failed or was lost. The next frame must write all registers again.
    virtual void mark_all_registers_dirty() = 0;
    // Returns whether the run mode is being changed, so that waiting frames must be given up.
    virtual bool is_discarding_frames() const = 0;
    // Returns the mask of the counters that each frame record contains; 0: the host needs no frame records.
    virtual u32 requested_frame_counter_mask() const = 0;
    virtual void fill_swap_info(SwapInfoBlobV2& info, bool is_current) = 0;
    // Called only after the swap has stopped being pending, so that the host can begin another swap while it is
    // notified of this one.
    virtual void after_swap_complete(SwapRequest& request, bool is_shown, const SwapInfos& infos) = 0;
    // Called when the next swap can begin, or when the pending swap can be programmed again.
    virtual void on_ready_for_next_swap() = 0;

   protected:
    ~Display() = default;
  };

  SwapPresenter(Display& display, SwapHistory& history) : display_(display), history_(history) {}
  void init(KSQ_workloop& workloop) { lost_frame_.init<&SwapPresenter::on_frame_timeout>(*this, workloop); }
  // Called after the pipe was off or was stopped. The numbers of the frames continue from the hardware's current one.
  void restart(u32 hardware_frame_number);

  // begin(), complete_queued_swap() and complete_without_frame() require that no swap is pending.
  void begin(Ref<SwapRequest> next);
  // Completes a swap that does not get a frame of its own.
  void complete_queued_swap(Ref<SwapRequest> next, bool is_shown);
  // Completes a swap without sending its frame to the pipe, but records the frame as if it had been sent. `is_shown` is
  // the result for the host. Returns the swap.
  Ref<SwapRequest> complete_without_frame(Ref<SwapRequest> next, bool is_shown);

  SwapRequest* pending() const { return pending_.get(); }  // null if none is pending
  bool is_pending_swap_programmed() const { return pending_ && pending_->stage == kProgrammed; }
  void program_pipe_gated();  // programs the pending swap, which must not have reached the pipe yet
  // Returns the pending swap to the caller if it has not reached the pipe yet, otherwise null.
  Ref<SwapRequest> remove_unprogrammed_swap();
  // Returns the swap that the frame belongs to; null if the frame was already reported or given up.
  Ref<SwapRequest> frame_done(u32 frame);
  Ref<SwapRequest> surface_complete(bool is_shown);

  DisplayedData displayed;

 private:
  // Microseconds until a programmed frame is overdue. After twice this time, it counts as lost. Frames may be programmed
  // 50 ms before they are due.
  static constexpr u32 kTimeout = 125'000;

  FrameRecord& add_frame_record();
  SwapInfos notify_swap_done_gated();
  void on_frame_timeout();

  Display& display_;
  SwapHistory& history_;
  Ref<SwapRequest> pending_;
  FrameRing frames_;
  u32 last_frame_ = ~0u;  // the last frame that was displayed
  UPEventMonitor lost_frame_;
  bool is_overdue_ = false;  // whether the frame of the pending swap was not displayed within `kTimeout`
};

}  // namespace GXV
