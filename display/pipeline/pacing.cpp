// When frames are made. The host may say when it wants one on the glass: until shortly before, the pipe and this core may
// sleep. And whoever has new settings gets a frame for them, if none follows by itself.
#include <algorithm>

#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"

namespace {
constexpr u64 kMillisecond = 1'000'000;  // nanoseconds

u64 ns_to_ticks(u64 nanoseconds) { return _ksq_timer_us_to_ticks(nanoseconds / 1000); }
u64 ticks_to_ns(u64 ticks) { return _ksq_timer_ticks_to_us(ticks) * 1000; }
u64 second() { return ns_to_ticks(1000 * kMillisecond); }
u64 frame() { return (second() + 59) / 60; }
}  // namespace

bool UnifiedPipeline::is_aot_active() const { return stays_on_ && !link_suspended && !link_resumed; }

void UnifiedPipeline::delay_swap_begin(u64 time) {
  if (delayed_begin_.is_armed()) return;
  const u64 start = _ksq_timebase_now() + second() / 59;
  const u32 milliseconds = time > start ? static_cast<u32>(_ksq_timer_ticks_to_us(time - start) / 1000) : 0;
  delayed_begin_.arm(std::max(milliseconds, 1u) * 1000);
}

void UnifiedPipeline::schedule_swaps() {
  if (stays_on_) schedule_presentation_wakeup(true);
}

// Looks for the first pause between the times of the queued frames.
void UnifiedPipeline::schedule_presentation_wakeup(bool keeps_timer) {
  if (!keeps_timer) delayed_begin_.cancel();
  if (swap_queue_.is_empty()) return;
  const u64 period = frame(), first = swap_queue_.first()->swap.presentation_time;
  u64 estimate = _ksq_timebase_now() - period;
  bool is_first = true;
  for (const GXV::SwapRequest& request : swap_queue_) {
    const u64 time = request.swap.presentation_time;
    if (time > estimate + 3 * period) {
      far_swap_ = request.swap.swap_id;
      if (!is_first && keeps_timer) pipe_.take_activity_hold(GXV::UPPipe::kNearFrames);
      return pipe_.set_wake_up_time(is_first || keeps_timer ? time : first);
    }
    estimate = std::max(estimate + period, time);
    near_swap_ = request.swap.swap_id;
    is_first = false;
  }
}

GXVStatus UnifiedPipeline::set_brightness_level(u32 level) {
  constexpr u32 kAFrameOrTwo = 32'000;  // microseconds
  if (is_aot_active()) {
    come_back();
    wake_up_.arm(kAFrameOrTwo);
  }
  return pipe_.properties.set(GXV::RuntimeProperty::brightnessLevel, level);
}

void UnifiedPipeline::wake_up_frame() {
  const GXV::SwapRequest* const next = swap_queue_.first();
  if (!is_aot_active()) return;
  if (!next) return rest_until_next_frame();
  if (_ksq_timebase_now() + 3 * frame() >= next->swap.presentation_time) return;
  static_cast<void>(submit_internal_swap(kPresentationWakeUp));
  swap_begin_gated();
}

// While the panel refreshes itself, a new brightness reaches it only with a frame.
void UnifiedPipeline::setup_aot_watcher() {
  if (!std::exchange(watches_brightness_, true))
    properties().listen(GXV::RuntimeProperty::brightnessLevel, *this);
}

void UnifiedPipeline::property_set(GXV::RuntimeProperty) {
  const GXV::SwapRequest* next = swap_queue_.first();
  if (!is_aot_active() || !next || next->swap.presentation_time < _ksq_timebase_now() + 3 * frame()) return;
  pipe_.take_activity_hold(GXV::UPPipe::kBrightness);
  static_cast<void>(submit_internal_swap(kBrightnessWakeUp));
  next = swap_queue_.first();
  if (next && next->swap.intent == kBrightnessWakeUp) return swap_begin_gated();
  log_error("GXV watcher_cb(): queueing failed\n");
  pipe_.release_activity_hold(GXV::UPPipe::kBrightness);
}

void UnifiedPipeline::request_kpe() {
  if (!frame_kick_.is_armed()) arm_kpe_timer();
}

// A frame kick comes 17 to 33 ms later, in step with the frames before.
void UnifiedPipeline::arm_kpe_timer() {
  constexpr u64 kLongest = 25, kFrame = 17;  // milliseconds
  const u64 since_last = ticks_to_ns(_ksq_timebase_now() - last_frame_time_) / kMillisecond;
  const u64 rest = since_last > kLongest ? kLongest : kLongest - since_last;
  const u32 interval = static_cast<u32>(rest < kFrame ? rest + kFrame : rest);
  trace(0x3180'0214, interval);
  frame_kick_.arm(interval * 1000);
}

void UnifiedPipeline::kick_frame() {
  if (has_timings_) static_cast<void>(submit_internal_swap(kFrameKick));
}

// Behind all frames that wait for their time, if it shows anything. Wake-ups come before them.
u64 UnifiedPipeline::submission_time(u32 intent) const {
  u64 time = _ksq_timebase_now();
  const auto follow = [&](const GXV::SwapRequest& request) {
    if (request.swap.presentation_time > time) time = request.swap.presentation_time + 1;
  };
  if (!GXV::SwapQueue::is_frame(intent) || intent == kBrightnessWakeUp || intent == kPresentationWakeUp)
    return time;
  if (pending_swap_) follow(*pending_swap_);
  for (const GXV::SwapRequest& request : swap_queue_) follow(request);
  return time;
}
