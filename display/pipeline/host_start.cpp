// Called when the host's display driver is ready. Sends the reports that were kept back until then, and starts all
// functions that need the driver.
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/host_services.h"

bool UnifiedPipeline::start_tarmac_gated() {
  if (link_driver_lost) stop();  // the previous driver has not done it
  link_driver_lost = false;
  link_calls_allowed = true;
  if (!Gexpo::start_tarmac_gated()) return abort_start();
  share_state_with_host();
  send_state_to_host();
  set_device_power(true);
  if (!call_host(driver_calls::may_start)) {
    log_error("%s: start_hardware_boot failed.\n", __func__);
    return abort_start();
  }
  refresh_digital_out_mode();
  external_.on_host_started();
  static_cast<void>(reset_default_swaps());
  start_statistics_reports();
  if (!has_timings()) set_device_power(false);  // the display is off or not connected
  call_host(driver_calls::started);
  return true;
}

void UnifiedPipeline::send_state_to_host() {
  HostServices::instance().connect();
  log_error("%s: Created AP Services\n", "start_tarmac_gated");
  properties().publish_all();
  published_.publish_all();
  pipe_.brightness().publish_scale();
  log_error("%s: Flushed RTPs\n", "start_tarmac_gated");
  pipe_.screen_space = pipe_.get_ideal_screen_space();
  pipe_.temperature().start_temperature_updates();
  call_host(driver_calls::services_known);
  if (call_host(driver_calls::has_temperatures)) call_host(driver_calls::send_calibration);
  static_cast<void>(pipe_.read_limits());
  video_->request_lcd_enable_function();
}

void UnifiedPipeline::start_statistics_reports() {
  FrameTiming timing;
  get_refresh_timing(&timing, !pipe_.is_external_link);
  const u64 period = timing[1];
  if (!reporters_) reporters_ = GXV::UPReporterMgr::create(period);
  if (!reporters_) log_error("GXV %s: Could not create stats reporter\n", "start_tarmac_gated");
  pipe_.start_picture_statistics(period);
}
