#include "display/pipeline/unified_pipeline.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/main/patches.h"
#include "display/protocol/host_calls.h"

using GXV::SwapRequest;

UnifiedPipeline& UnifiedPipeline::instance() {
  static UnifiedPipeline pipeline;
  return pipeline;
}

void UnifiedPipeline::init() {
  workloop.init("gxv_main", 16384, 16);
  swap_begin_.init<&UnifiedPipeline::swap_begin_gated>(*this, workloop);
  frame_kick_.init<&UnifiedPipeline::kick_frame>(*this, workloop);
}

bool UnifiedPipeline::start_tarmac_gated() {
  link_calls_allowed = true;
  call_host(driver_calls::connected);
  if (!is_booted_) {
    const auto& name = display_patch_timing_tag.value;
    if (!pipe_.did_boot({name.data(), strnlen(name.data(), name.size())})) return false;
    u32 width, height;
    pipe_.get_active_size(&width, &height);
    set_display_size(width, height);
    is_booted_ = true;
    update_power();
  }
  call_host(driver_calls::services_known);
  return call_host(driver_calls::may_start);
}

// Changes of power take their turns, and no swap begins meanwhile.
class UnifiedPipeline::PowerSequence {
 public:
  explicit PowerSequence(UnifiedPipeline& pipeline) : pipeline_(pipeline), ticket_(++pipeline.last_ticket_) {
    while (pipeline.served_ticket_ + 1 != ticket_) pipeline.workloop.commandSleep(&pipeline.served_ticket_);
  }
  ~PowerSequence() {
    pipeline_.served_ticket_ = ticket_;
    UPWorkloop::commandWakeup(&pipeline_.served_ticket_);
    pipeline_.kick_swap_begin();
  }
  PowerSequence(const PowerSequence&) = delete;

 private:
  UnifiedPipeline& pipeline_;
  const u32 ticket_;
};

GXVStatus UnifiedPipeline::set_power_state_gated(u64 value, bool is_display_state, Out<u32> power_level) {
  const PowerSequence sequence(*this);
  while (pending_swap_) workloop.commandSleep(&pending_swap_);
  (is_display_state ? display_state_ : power_level_) = static_cast<u32>(value);
  if (power_level.to) *power_level.to = power_level_;
  update_power();
  return GXV_OK;
}

void UnifiedPipeline::update_power() {
  const bool is_on = is_booted_ && display_state_ && power_level_;
  if (std::exchange(is_on_, is_on) == is_on) return;
  if (is_on) return pipe_.did_power_on();
  pipe_.will_power_off();
  while (SwapRequest* const next = swap_queue_.first()) {
    pending_swap_ = swap_queue_.take(*next);
    surface_complete(false);
  }
}

void UnifiedPipeline::swap_begin_gated() {
  if (!is_on_ || served_ticket_ != last_ticket_) return;
  if (!pending_swap_) {
    SwapRequest* const next = swap_queue_.first();
    if (!next || !next->is_ready()) return;
    pending_swap_ = swap_queue_.take(*next);
    pending_swap_->stage = SwapRequest::begun;
  }
  if (pending_swap_->stage != SwapRequest::programmed) program_pipe_gated();
}

// A frame that cannot be programmed is tried again, and then given up: the next one must have its turn.
void UnifiedPipeline::program_pipe_gated() {
  constexpr u32 kMostFailures = 3;
  SwapRequest& request = *pending_swap_;
  const GXVStatus status = pipe_.program_swap(request, next_frame_);
  if (status == GXV_OK) {
    request.frame_index = next_frame_;
    request.stage = SwapRequest::programmed;
    next_frame_ = (next_frame_ + 1) % 16;
    if (std::exchange(frame_kick_pending_, false)) frame_kick_.cancel();
    return;
  }
  log_error("GXV program_pipe_gated: Program swap failed (%X)", status);
  if (++request.failures == kMostFailures) surface_complete(false);
  kick_swap_begin();
}

void UnifiedPipeline::frame_done_gated() {
  last_frame_time_ = _ksq_timebase_now();
  if (pending_swap_ && pending_swap_->stage == SwapRequest::programmed) surface_complete(true);
  swap_begin_gated();
}

void UnifiedPipeline::request_kpe() {
  constexpr u64 kLongest = 25, kFrame = 17;  // milliseconds
  if (std::exchange(frame_kick_pending_, true)) return;
  const u64 since_last = _ksq_timer_ticks_to_us(_ksq_timebase_now() - last_frame_time_) / 1000;
  const u64 rest = since_last > kLongest ? kLongest : kLongest - since_last;
  static_cast<void>(frame_kick_.setTimeoutMS(static_cast<u32>(rest < kFrame ? rest + kFrame : rest)));
}

void UnifiedPipeline::kick_frame() {
  constexpr u32 kFrameKick = 19;
  if (std::exchange(frame_kick_pending_, false) && is_on_) submit_internal_swap(kFrameKick);
}
