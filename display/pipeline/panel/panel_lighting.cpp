#include "display/pipeline/panel/panel_lighting.h"

#include <algorithm>

#include "kernel/time/timer.h"

namespace GXV {

void PanelLightUpSequence::protect_from_flashing(bool is_lit) {
  first_step_ = kDark;
  if (!is_lit) step_ = kDark;
}

void PanelLightUpSequence::enter_step(Step step, u32 microseconds) {
  step_ = step;
  next_step_.arm(microseconds);
}

void PanelLightUpSequence::turn_on(u64 earliest) {
  is_wanted_ = true;
  earliest_ = earliest;
  step_ = std::max(step_, kPowered);
}

void PanelLightUpSequence::on_link_ready() {
  constexpr u32 kUntilDark = 109'000;  // microseconds until the panel no longer shows old content
  if (step_ <= kPowered)
    enter_step(kLinkReady, kUntilDark);
  else if (step_ == kReadyToLight || step_ == kSteady)
    update_display_visible();
}

void PanelLightUpSequence::flash_protection_step() {
  if (step_ == kLit) {
    step_ = kSteady;
    panel_.on_panel_light_steady();
    return;
  }
  if (step_ == kLinkReady) step_ = kReadyToLight;
  update_display_visible();
}

// Lights the panel when all conditions are met. Panels that are protected from flashing are lit before the first frame,
// because they only show frames after the last step (`kSteady`).
void PanelLightUpSequence::update_display_visible() {
  constexpr u32 kUntilSteady = 20'000;  // microseconds from lighting the panel until it may show frames
  waits_for_frame_ = false;
  if (!is_wanted_ || !panel_.can_be_lit()) return;
  if (!panel_.is_panel_lit_by_host()) {
    if (step_ == kSteady) {
      waits_for_frame_ = !panel_.has_displayed_layer();
      if (waits_for_frame_) return;
      if (const u64 now = _ksq_timebase_now(); earliest_ > now) {
        next_step_.arm(static_cast<u32>(_ksq_timer_ticks_to_us(earliest_ - now)) + 1);
        return;
      }
    }
    panel_.set_display_visible_gated(true);
  }
  if (step_ == kReadyToLight) enter_step(kLit, kUntilSteady);
}

void PanelLightUpSequence::turn_off() {
  is_wanted_ = waits_for_frame_ = false;
  if (step_ != kLinkReady) next_step_.cancel();
  if (step_ == kLit) step_ = kReadyToLight;
  if (panel_.can_be_lit()) panel_.set_display_visible_gated(false);
}

void PanelLightUpSequence::on_power_lost() {
  next_step_.cancel();
  step_ = first_step_;
}

}  // namespace GXV
