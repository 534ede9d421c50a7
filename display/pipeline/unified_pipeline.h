// The framebuffer's way to the glass: begins one swap after the other, has the pipe show it, and completes it when its
// frame is done.
#pragma once
#include "display/framebuffer/gexpo.h"
#include "display/pipeline/pipe.h"

class UnifiedPipeline final : public Gexpo {
 public:
  static UnifiedPipeline& instance();

  void init();
  bool start_tarmac_gated();  // the host's driver is there
  // The display is on while both states are not 0. Waits until the pipe is idle, and gives up the gate meanwhile.
  GXVStatus set_power_state_gated(u64 value, bool is_display_state, Out<u32> power_level);
  void frame_done_gated();  // the frame programmed last is on the glass
  void request_kpe();       // a frame is to follow soon, if the host has none
  GXV::UPPipe& pipe() { return pipe_; }

 private:
  class PowerSequence;

  bool verify_swap(GXV::SwapRequest& request) override { return pipe_.verify_surfaces(request); }
  void kick_swap_begin() override { swap_begin_.trigger(); }
  void swap_begin_gated();
  void program_pipe_gated();
  void kick_frame();
  void update_power();

  GXV::UPPipe pipe_{*this};
  GXV::UPInterruptEventSource swap_begin_;
  GXV::UPTimerEventSource frame_kick_;
  bool frame_kick_pending_ = false;
  u64 last_frame_time_ = 0;  // ticks
  u32 next_frame_ = 0;       // 0-15
  bool is_booted_ = false;
  u32 display_state_ = 1, power_level_ = 1;
  u32 last_ticket_ = 0, served_ticket_ = 0;  // of power sequences; equal: there is none
};
