// When the panel lights up: once its link is ready, and there is something to see. Some panels flash if that goes too fast.
// Then the configuration says so, and each step takes its time:
//
//   dark -> visible -> link ready -(109 ms)-> may light -> lit -(20 ms)-> done: now frames may begin
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/protocol/driver_calls.h"

void UnifiedPipeline::kfp_setup_gated(bool was_on) {
  constexpr const char* kVersion = "KSF_version";
  u32 version = 0;
  if (pipe_.is_external_link || !read_node_u32_array(kVersion, {&version, 1})) return;
  log_error("GXV %s: %s = %d\n", __func__, kVersion, version);
  if (version > 1) log_error("GXV %s: version %d unsupported\n", __func__, version);
  protects_from_flash_ = version == 1;
  flash_state_ = protects_from_flash_ && !was_on ? kDark : kDone;
}

void UnifiedPipeline::link_ready_gated(bool changes_mode) {
  constexpr u32 kUntilDark = 109'000;  // microseconds until the panel shows nothing old any more
  if (!video_->is_link_ready() || (is_changing_mode_ && !changes_mode)) return;
  uses_link_ = true;
  if (!has_timings_ && pipe_.is_external_link) {
    constexpr DisplayStateRequest kAsItIs{.only_if_changed = false};
    if (changes_mode)  // whoever does that has his turn already
      change_display_state(kAsItIs);
    else
      static_cast<void>(set_display_state_gated(kAsItIs));
  }
  if (has_timings_ && !timings_enabled_) start_frames();
  if (protects_from_flash_ && flash_state_ <= kVisible) {
    flash_state_ = kLinkReady;
    flash_protection_.arm(kUntilDark);
  } else if (!protects_from_flash_ || flash_state_ == kMayLight) {
    light_up();
  }
  signal_swap_begin();
}

void UnifiedPipeline::flash_protection_step() {
  if (flash_state_ == kLinkReady) {
    flash_state_ = kMayLight;
    light_up();
  } else {
    if (flash_state_ != kLit) log_error("GXV KPE: unexpected state at timer expire.");
    flash_state_ = kDone;
    swap_begin_gated();
  }
}

bool UnifiedPipeline::shows_something() const {
  for (u32 i = 0; i < kSwapLayers; ++i)
    if (displayed().layer(i).surface) return true;
  return false;
}

void UnifiedPipeline::light_up() {
  if (is_visible_) update_display_visible(true);
}

void UnifiedPipeline::update_display_visible(bool on) {
  late_light_.cancel();
  if (pipe_.is_external_link || is_idle_always_on_ || !video_->is_link_ready()) return;
  if (link_calls_allowed && !is_aot_active() && call_host(driver_calls::lights_panel)) {
    if (!on && !pipe_.is_lcd) set_display_visible_gated(false);
    if (on) wait_until_steady();
    return;
  }
  lights_with_next_frame_ = on && flash_state_ != kMayLight && !shows_something();
  if (lights_with_next_frame_) return;
  if (const u64 now = _ksq_timebase_now(); on && flash_state_ != kMayLight && earliest_light_ > now)
    return late_light_.arm(static_cast<u32>(_ksq_timer_ticks_to_us(earliest_light_ - now)) + 1);
  set_display_visible_gated(on);
  if (on) wait_until_steady();
}

void UnifiedPipeline::set_display_visible_gated(bool on) {
  if (!video_->is_link_ready()) return;
  video_->set_visible(on);
  if (!on) return;
  pipe_.brightness().panel_was_lit();
  if (link_calls_allowed && !is_aot_active()) call_host(driver_calls::panel_is_lit, true);
}

void UnifiedPipeline::wait_until_steady() {
  constexpr u32 kUntilSteady = 20'000;  // microseconds
  if (!protects_from_flash_ || flash_state_ > kMayLight) return;
  flash_state_ = kLit;
  flash_protection_.arm(kUntilSteady);
}
