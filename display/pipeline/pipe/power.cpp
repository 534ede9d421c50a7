// Switches the pipe on and off, and resets it when it hangs.
#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/library/wait.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/pipeline/unified_pipeline.h"

namespace GXV {
namespace {
using FrameOutput = WordRegister<0x4'5888>;
union FrameOutputStatus {
  static constexpr u32 offset = 0x4'588C;
  u32 word = 0;
  Bit32<2> runs;
};
union Reset {
  static constexpr u32 offset = 0x4'0000;
  u32 word = 0;
  Bit32<0> resets;
};
union EngineStatus {
  static constexpr u32 offset = 0x4'000C;
  u32 word = 0;
  Bit32<31> is_busy;
};
union PanelSignalStatus {
  static constexpr u32 offset = 0x4'8830;
  u32 word = 0;
  Field32<29, 31> busy;
};
union ResetStatus {
  static constexpr u32 offset = 0x4'5C08;
  u32 word = 0;
  Bit32<0> is_done;
};
union FrameHoldControl {
  static constexpr u32 offset = 0x4'6158;
  u32 word = 0;
  Bit32<0> holds;
};
}  // namespace

bool UPPipe::did_power_on() {
  constexpr u32 kController = 5, kItsInterrupt = 0x40;
  run_modes_.will_power_on();
  faults_.check_gp_decompression();
  tunables_.did_power_on();
  was_partial_ = true;
  if (!for_all_blocks(__func__, "did_power_on", &UPBlock::did_power_on) ||
      !for_all_blocks(__func__, "did_program_static", &UPBlock::did_program_static))
    return false;
  picture_level_.restart();
  ignore(PYXExpert::instance()->setInterruptRoute(kController, kItsInterrupt, true));
  set_interrupts_enabled(true);
  is_stopped_ = false;
  run_modes_.did_power_on();
  stream.writeDirect(FrameOutput{1});
  if (framebuffer_.aot_enabled()) account_aot_time();
  return true;
}

void UPPipe::will_power_off() {
  end_picture_statistics();
  run_modes_.will_power_off();
  stream.writeDirect(FrameOutput{0});
  set_interrupts_enabled(false);
  tunables_.will_power_off();
  for (UPBlock* const block : blocks_) block->will_power_off();
  run_modes_.did_power_off();
}

// Called when the panel's link has stopped. The panel is dark until the next frame, even if the display counts as on
// because the host has stopped only the panel.
void UPPipe::on_panel_stopped() {
  burn_in_.end_measurement();
  end_picture_statistics();
  vsh_.abort_measurement();
  light_.on_panel_stopped();
}

// Waits until the last frame is complete. From then on, register values are written immediately, because there is no
// next frame that could apply them.
void UPPipe::stop_frame_output() {
  is_stopped_ = true;
  stream.writeDirect(FrameOutput{0});
  wait_for(25, 1000, [this] { return !stream.read<FrameOutputStatus>().runs; });
  if (!framebuffer_.is_swap_pending()) run_modes_.prepare_to_stop_timing_generator();
  wait_until_idle();
  timing_.wait_until_stopped();
  timing_.set_te(false);
  stream.writes_at_once = true;
  for (UPBlock* const block : blocks_) block->did_stop();
  stream.writeDirect(FrameHoldControl{});
  faults_.check_gp_decompression();
  timing_.set_te(true);
  stream.writes_at_once = false;
}

void UPPipe::wait_until_idle() const {
  wait_for(10, 10'000, [this] { return is_idle(); });
}

void UPPipe::reset_hardware() {
  constexpr u32 kTries = 10, kPause = 10'000;  // the pause is in microseconds
  stream.write_base = 0;  // the end of the reset is reported there, not in the registers for immediate writes
  auto reset = stream.read<Reset>();
  reset.resets = 1;
  stream.writeDirect(reset);
  const bool is_over = wait_for(kTries, kPause, [this] {
    return !stream.read<EngineStatus>().is_busy && !stream.read<PanelSignalStatus>().busy &&
           stream.read<ResetStatus>().is_done;
  });
  if (!is_over) log_error("GXV %s: the hardware does not end its reset\n", "reset_display");
  auto hold = stream.read<FrameHoldControl>();
  hold.holds = 0;
  stream.writeDirect(hold);
}

}  // namespace GXV
