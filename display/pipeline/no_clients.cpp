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
  if (is_display_state) pacing_.on_host_request();
  const GXVStatus status = power_.set_display_state_gated(request);
  if (power_level.to) *power_level.to = power_.next_power_level();
  return status;
}

bool UnifiedPipeline::can_show_picture() const {
  return has_timings() && timings_enabled_ && video_->is_link_ready();
}

// Shows the default picture and waits for it. Returns false if this fails. Returns true if there is no default picture,
// or if the host stops the panel's link before or during the wait.
bool UnifiedPipeline::show_default_picture_and_wait(u32 intent) {
  constexpr u32 kInterval = 100;  // milliseconds
  if (!can_show_picture() || submit_internal_swap(intent) != GXV_OK) return true;
  GXVStatus status = GXV_TIMED_OUT;
  while (status == GXV_TIMED_OUT && can_show_picture())
    status = wait_for_swap_with_limit(false, default_swap_id_, kUntilEnded, kInterval);
  if (status == GXV_OK || status == GXV_TIMED_OUT) return true;
  log_error("%s: something really bad happened (%d)...bailing out\n", "show_and_wait", __LINE__);
  return false;
}

// Makes the display black and then shows the default picture. Returns whether both steps have succeeded.
bool UnifiedPipeline::disp_has_no_clients_gated() {
  const auto set_power_level = [&](u32 level) {
    if (has_fixed_rate) static_cast<void>(power_.set_display_state_gated({.powered = level}));
  };
  if (is_stopping_ || !power_.is_enabled()) return false;
  set_power_level(1);
  if (keeps_frame_on_screen_ || call_host(driver_calls::stays_lit)) return false;
  if (!never_blanks && !show_default_picture_and_wait(kShowSecondDefaultPicture)) {
    set_power_level(0);
    return false;
  }
  call_host(driver_calls::notify_no_clients);
  call_host(driver_calls::blanked);
  return never_blanks || show_default_picture_and_wait(kShowDefaultPicture);
}

void UnifiedPipeline::disp_has_no_clients(Out<u32> power_level) {
  const bool is_done = disp_has_no_clients_gated();
  if (power_level.to) *power_level.to = power_.level();
  if (is_done) call_host(driver_calls::no_clients_handled, 1);
}
