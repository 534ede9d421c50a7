// Connects the framebuffer with the control of the panel's light (panel_lighting.h).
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
  if (version == 1) lighting_.protect_from_flashing(was_on);
}

void UnifiedPipeline::link_ready_gated(bool changes_mode) {
  if (!video_->is_link_ready() || (external_.is_changing_mode() && !changes_mode)) return;
  external_.on_link_ready();
  if (!has_timings() && pipe_.is_external_link) update_power_for_link(changes_mode);
  if (has_timings() && !timings_enabled_) start_frame_output();
  lighting_.on_link_ready();
  signal_swap_begin();
}

bool UnifiedPipeline::can_be_lit() const { return !pipe_.is_external_link && video_->is_link_ready(); }

bool UnifiedPipeline::has_displayed_layer() const {
  if (is_panel_empty_) return false;
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (displayed_data().layer(i).surface) return true;
  return false;
}

bool UnifiedPipeline::is_panel_lit_by_host() {
  return link_calls_allowed && !is_aot_active() && call_host(driver_calls::lights_panel);
}

// A panel that has started has neither a picture nor a brightness. Requests a frame. Also sets the brightness, unless
// set_display_visible_gated() will do so.
void UnifiedPipeline::on_panel_started_gated() {
  request_kpe();
  if (!lights_panel() || is_panel_lit_by_host()) pipe_.brightness().rewrite_brightness();
}

void UnifiedPipeline::set_display_visible_gated(bool on) {
  if (!on && is_panel_lit_by_host() && pipe_.is_lcd) return;
  video_->set_display_visible(on);
  if (!on) return;
  pipe_.brightness().rewrite_brightness();
  pipe_.brightness().release();
  if (link_calls_allowed && !is_aot_active()) call_host(driver_calls::panel_is_lit, true);
}
