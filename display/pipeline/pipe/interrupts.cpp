// Handles the interrupts of the pipe.
#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/pipeline/unified_pipeline.h"

namespace GXV {
namespace {
template <u32 at>
union InterruptRegister {
  static constexpr u32 offset = at;
  u32 word = 0;
  Bit32<0>
      on_mode_changed;  // handled by the thread that waits for the mode change, not by an interrupt handler
  Bit32<3> underrun;
  Bit32<10> frame_done;
  Bit32<11> overflow;
  Bit32<19> statistics;
  Bit32<20> frame_started;
  Bit32<28> wakes_up;
  Bit32<30> read_error;
  Bit32<31> write_error;
};
using InterruptStatus = InterruptRegister<0x4'5828>;  // writing 1 clears a bit
using InterruptEnable = InterruptRegister<0x4'582C>;
constexpr u32 kWakeUpInterruptIndex = 1;  // index among the interrupt lines of the pipe
}  // namespace

void UPPipe::set_block_int_enabled(const UPBlock& block, bool on) {
  const u32 mask = block.int_mask();
  if (!mask) {
    log_error("GXV %s: Block with no irq mask playing with enables.\n", __func__);
    return;
  }
  muted_interrupts_ = on ? muted_interrupts_ & ~mask : muted_interrupts_ | mask;
  if (interrupts_enabled_) set_interrupts_enabled(true);
}

// Enables or disables the interrupts. In always-on mode, the interrupt that wakes this core stays enabled.
void UPPipe::set_interrupts_enabled(bool on) {
  if (on && !interrupts_enabled_) {
    // Discards the interrupts that were not handled before the pipe was switched off, except the wake-up interrupt.
    // Otherwise, the end of an old frame could count as the end of a new frame with the same number.
    InterruptStatus kept;
    kept.wakes_up = 1;
    __atomic_and_fetch(&pending_interrupts_, kept.word, __ATOMIC_SEQ_CST);
  }
  InterruptEnable enable;
  if (on) {
    enable.underrun = enable.overflow = enable.read_error = enable.write_error = 1;
    enable.frame_done = enable.frame_started = enable.statistics = 1;
    for (const UPBlock* const block : interrupted_) enable.word |= block->int_mask() & ~muted_interrupts_;
  }
  enable.wakes_up = framebuffer_.aot_enabled();
  interrupts_enabled_ = on;
  stream.writeDirect(enable);
  for (u32 i = 0; i < interrupts_.size(); ++i) {
    if (on)
      interrupts_[i].enable();
    else if (i != kWakeUpInterruptIndex || !enable.wakes_up)
      interrupts_[i].disable();
  }
}

bool UPPipe::int_filter() {
  const u64 now = _ksq_timebase_now();
  auto status = stream.read<InterruptStatus>();
  status.on_mode_changed = 0;
  if (status.frame_started && !run_modes_.is_normal()) frame_start_ = now;
  if (status.statistics) picture_level_.on_measurement_ended(now);
  if (status.word) stream.writeDirect(status);
  // In normal mode, the display's controller reports the end of each frame. If the mode changed before int_handler()
  // runs, this interrupt would count as the end of the next frame.
  if (run_modes_.is_normal()) status.frame_done = 0;
  return __atomic_or_fetch(&pending_interrupts_, status.word, __ATOMIC_SEQ_CST);
}

void UPPipe::frame_presented(u64 time) {
  frame_start_ = time;
  trace(TraceCode::frame_presented, time >> 32, time & 0xFFFF'FFFF);
  brightness_.frame_presented();
}

void UPPipe::int_handler() {
  const InterruptStatus status{__atomic_exchange_n(&pending_interrupts_, 0, __ATOMIC_SEQ_CST)};
  if (status.wakes_up) on_wake_up();
  if (!framebuffer_.has_timings()) return;
  faults_.handle(status.word);
  if (status.frame_started) burn_in_.frame_done(frame_index_);
  for (UPBlock* const block : interrupted_)
    if (status.word & block->int_mask()) block->int_handler(status.word, frame_index_);
  if (status.frame_started) config_.trace_interrupt();
  if (status.frame_started && !run_modes_.is_normal()) frame_presented(frame_start_);
  if (status.frame_done && is_idle() && !run_modes_.is_normal()) {
    run_modes_.frame_done();
    framebuffer_.frame_done_gated(frame_index_);
  }
  if (status.statistics && counts_pictures_) count_picture_.trigger();
}

// --- Always-on mode: frames have times, and this core sleeps between them --------------------------------------------

// Sets the timer that wakes this core, early enough to program the frame that is due at `time`.
void UPPipe::set_wake_up_time(u64 time) {
  constexpr u64 kProgrammingTime = 9000;  // microseconds needed to program the frame
  PYXExpert& expert = *PYXExpert::instance();
  if (!expert.isPowerManaged()) return;
  const u64 frame = _ksq_timer_us_to_ticks(1'000'000) / 59;
  ignore(expert.armWakeTimer(time - _ksq_timer_us_to_ticks(kProgrammingTime) - frame));
}

void UPPipe::on_wake_up() {
  PYXExpert::instance()->disarmWakeTimer();
  framebuffer_.on_wake_up_time();
  framebuffer_.kick_swap_begin();
}

// Returns whether the display's controller must capture this frame to measure the wear of the panel. This is done for
// frames that stay visible for a while and for those that this core was woken for.
bool UPPipe::measures_wear_in_always_on_mode(const SwapRequest& request) {
  if (!framebuffer_.aot_enabled() || !run_modes_.is_normal() || !burn_in_.measures_wear_in_always_on_mode())
    return false;
  const u64 now = _ksq_timebase_now(), second = _ksq_timer_us_to_ticks(1'000'000);
  const u32 intent = request.swap.intent;
  const bool stays = intent == kHostFrame && framebuffer_.is_adjacent_to_pause(request.swap.swap_id);
  if (intent != kWakeUpForPresentation && (!stays || now - last_capture_ < second)) return false;
  last_capture_ = intent == kWakeUpForPresentation ? 0 : now;
  return true;
}

}  // namespace GXV
