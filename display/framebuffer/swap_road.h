// The way of a swap to the glass, which one swap has at a time. The pipe is given its frame, and tells when that has been
// shown; a frame of which nobody hears any more is given up. Then the swap is over, and others are told:
//
//   begin -> program_pipe_gated -> frame_done -> displayed
//        \                    \-> give_up
//         \-> surface_complete(false)
//
// What is on the glass is known here until another swap takes its place.
#pragma once
#include <vector>

#include "display/framebuffer/frame_ring.h"
#include "display/framebuffer/swap_history.h"
#include "display/library/event_monitor.h"
#include "display/protocol/status.h"
#include "display/surfaces/displayed_data.h"

namespace GXV {

using SwapInfos = std::vector<SwapInfoBlobV2>;  // of the frames that the host wants to hear of: usually none

class SwapRoad {
 public:
  class Display {
   public:
    virtual GXVStatus program_swap(SwapRequest& request, u32 frame_index, u8 (&planes)[4]) = 0;
    virtual void require_full_program() = 0;     // the next frame relies on nothing that was written before
    virtual bool is_leaving_frames() const = 0;  // whoever makes them is changed, which gives up what waits
    virtual u32 wanted_counters() const = 0;     // of a frame; 0: the host wants to hear of none
    virtual void fill_swap_info(SwapInfoBlobV2& info, bool is_current) = 0;
    // Nobody finds it on the road any more, as the host may call back while it is told.
    virtual void after_swap_complete(SwapRequest& request, bool is_shown, const SwapInfos& infos) = 0;
    virtual void may_begin_next() = 0;  // or try the same again

   protected:
    ~Display() = default;
  };

  SwapRoad(Display& display, SwapHistory& history) : display_(display), history_(history) {}
  void init(KSQ_workloop& workloop) { lost_frame_.init<&SwapRoad::give_up>(*this, workloop); }
  void restart(u32 hardware_frame);  // the pipe has been off

  // The road is free for each of these.
  void begin(Ref<SwapRequest> next);
  void complete_queued_swap(Ref<SwapRequest> next, bool is_shown);  // without a frame of its own
  Ref<SwapRequest> pass(Ref<SwapRequest> next, bool is_shown);      // as if the pipe had had it

  SwapRequest* pending() const { return pending_.get(); }  // null: the road is free
  bool is_programmed() const { return pending_ && pending_->stage == kProgrammed; }
  void program_pipe_gated();     // what has not reached the pipe yet
  Ref<SwapRequest> turn_back();  // the same, to where it came from; null: there is none
  Ref<SwapRequest> frame_done(
      u32 frame);  // the swap whose frame it was; null: it was there before, or is late
  Ref<SwapRequest> surface_complete(bool is_shown);

  DisplayedData displayed;

 private:
  static constexpr u32 kPatience = 250'000;  // microseconds; a frame's time may be 50 ms ahead

  FrameRecord& note_frame();
  SwapInfos notify_swap_done_gated();
  void give_up();

  Display& display_;
  SwapHistory& history_;
  Ref<SwapRequest> pending_;
  FrameRing frames_;
  u32 last_frame_ = ~0u;  // that has been shown
  UPEventMonitor lost_frame_;
};

}  // namespace GXV
