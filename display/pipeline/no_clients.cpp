// Calls with which the host's drivers switch the display on and off, and report that no program uses the display any
// more.
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/protocol/driver_calls.h"

GXVStatus UnifiedPipeline::set_power_state_gated(u64 value, bool is_display_state, Out<u32> power_level) {
  DisplayStateRequest request;
  (is_display_state ? request.enabled : request.powered) = static_cast<u32>(value);
  if (is_display_state && !value) boot_options_.lights_up = false;
  const GXVStatus status = power_.set_display_state_gated(request);
  if (power_level.to) *power_level.to = power_.next_power_level();
  return status;
}

// Shows the default picture and waits for it. Returns false if the picture was submitted but not displayed.
bool UnifiedPipeline::show_default_picture_and_wait(u32 intent) {
  if (submit_internal_swap(intent) != GXV_OK) return true;  // no picture to wait for
  const GXVStatus status = wait_for_swap(false, default_swap_id_, kUntilEnded, 0);
  if (status != GXV_OK)
    log_error("%s: something really bad happened (%d)...bailing out\n", "show_and_wait", __LINE__);
  return status == GXV_OK;
}

bool UnifiedPipeline::can_blank_display() const { return !never_blanks && has_timings() && timings_enabled_; }

// Makes the display black and then shows the default picture. Returns whether both steps have succeeded.
bool UnifiedPipeline::disp_has_no_clients_gated() {
  const auto set_power_level = [&](u32 level) {
    if (has_fixed_rate) static_cast<void>(power_.set_display_state_gated({.powered = level}));
  };
  if (is_stopping_ || !power_.is_enabled()) return false;
  set_power_level(1);
  if (keeps_frame_on_screen_ || call_host(driver_calls::stays_lit)) return false;
  const bool can_blank = can_blank_display();
  if (can_blank && !show_default_picture_and_wait(kShowSecondDefaultPicture)) {
    set_power_level(0);
    return false;
  }
  call_host(driver_calls::notify_no_clients);
  call_host(driver_calls::blanked);
  return !can_blank || show_default_picture_and_wait(kShowDefaultPicture);
}

void UnifiedPipeline::disp_has_no_clients(Out<u32> power_level) {
  const bool is_done = disp_has_no_clients_gated();
  if (power_level.to) *power_level.to = power_.level();
  if (is_done) call_host(driver_calls::no_clients_handled, 1);
}
