#include "display/pipeline/unified_pipeline.h"

#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/link/power.h"
#include "display/platform/gxv_boot_args.h"
#include "display/platform/patches.h"
#include "display/power/power_gates.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/config.h"
#include "display/registry/host_services.h"
#include "display/video/av_link.h"
#include "kernel/crash.h"

UnifiedPipeline& UnifiedPipeline::instance() {
  static UnifiedPipeline pipeline;
  return pipeline;
}

bool UnifiedPipeline::init_ignix() {
  workloop.init("gxv_driver", 16384, 16);
  swap_begin_.init<&UnifiedPipeline::swap_begin_gated>(*this, workloop);
  pacing_.init(workloop);
  presenter_.init(workloop);
  headless_.init<&UnifiedPipeline::become_headless_gated>(*this, workloop);
  panel_start_.init<&UnifiedPipeline::on_panel_started_gated>(*this, workloop);
  lighting_.init(workloop);
  properties().holds_changes = published_.holds_changes = [] { return !link_resumed; };
  host_power_.init<&UnifiedPipeline::on_host_power_changed>(*this, workloop);
  link_register_power_callbacks(&pacing_.power_change_event(), &host_power_);
  link_lost_event = &swap_queue_;
  read_display_role();
  pipe_.init();
  pipe_.stream.has_power = false;
  if (!PYXExpert::instance()->isExternalRole()) return true;
  // No boot loader starts a second display, so the firmware starts it itself.
  return workloop.runAction(
      [&] { return start_ignix() && (has_timings() || set_power_state_gated(1, false, {}) == GXV_OK); });
}

void UnifiedPipeline::read_display_role() {
  const PYXExpert& expert = *PYXExpert::instance();
  constexpr u32 kNoDisplay = ~0u;
  pipe_.system_type = expert.getRoleField16() == 1 ? GXV::kSecondaryDisplaySystem : GXV::kDefaultSystem;
  if (gxv_get_boot_arg("gxv_system_type", &pipe_.system_type, sizeof pipe_.system_type))
    log_error("GXV: SystemTypeBootArg - Detecting system type %d\n", pipe_.system_type);
  log_error("GXV: SystemType: %d\n", pipe_.system_type);
  pipe_.is_external_link = expert.getRoleLinkType() >= 2;
  pipe_.is_headless = expert.getRoleLinkType() == 0 && expert.display_id() == kNoDisplay;
  log_error("GXV: System Headless: %d\n", pipe_.is_headless);
}

// Creates the object that controls the panel's link. With "gxv_vistub=1", the host controls the panel itself. This is
// the default unless `system_type` is kDefaultSystem.
void UnifiedPipeline::start_link() {
  const bool has_stub = gxv_boot_args_available() && gxv_boot_arg("gxv_vistub", pipe_.system_type);
  Listener& listener = *this;
  if (has_stub)
    video_ = make<VideoInterfaceStub>(listener);
  else
    video_ = make<VideoInterfaceYOKA>(display_service(), listener);
}

bool UnifiedPipeline::start_hardware() { return start_hardware_ignix_gated() || abort_start(); }

bool UnifiedPipeline::start_hardware_ignix_gated() {
  power_.controls_power = gxv_boot_arg("gxv_handle_power", 1) != 0;
  boosts_performance_ = gxv_boot_arg("gxv_disp_perf_boost", 1) != 0;
  if (pipe_.is_external_link) setPropertyBool("external", true);
  const bool was_on = was_display_powered_at_start();
  log_error("GXV: deviceEnabledAtBoot? %d\n", was_on);
  set_device_power(true);
  if (boot_and_power_on(was_on)) return true;
  log_error("%s: start_hardware_root failed\n", "bool UnifiedPipeline::start_hardware_ignix_gated()");
  return false;
}

bool UnifiedPipeline::boot_and_power_on(bool was_on) {
  if (!has_booted_ && !boot_pipe()) return false;
  has_booted_ = true;
  static_cast<void>(set_perf_boost(1, 1, 1));
  kfp_setup_gated(was_on);
  power_.force_display_state({.enabled = 1, .powered = 1});
  if (has_timings()) return is_pipe_on_;
  // This is not a failure, because a display may be connected later. The pipe loses its power until then, so all settings
  // must be written again.
  pipe_.will_power_off();
  return true;
}

bool UnifiedPipeline::boot_pipe() {
  constexpr u32 kNothingIsKept = 5, kNoMethod = 0;  // the picture is not cached while the display is idle
  setPropertyU32("IdleState", kNothingIsKept);
  trace(TraceCode::idle_state, kNothingIsKept);
  publishIdleCachingMethod(kNoMethod);
  const auto& name = display_patch_timing_tag.value;
  if (!pipe_.did_boot({name.data(), strnlen(name.data(), name.size())})) {
    log_error("%s did boot failed\n", "bool UnifiedPipeline::start_hardware_root_ignix()");
    return false;
  }
  start_link();
  pipe_.vsh().on_panel_found();
  set_display_size(pipe_.width, pipe_.height);
  return true;
}

// Switches everything off again after a failed start.
bool UnifiedPipeline::abort_start() {
  power_.force_display_state({.enabled = 0, .powered = 0, .waits_for_idle = false});
  set_device_power(false);
  log_error("%s ERROR: DRIVER DIDN'T LOAD (start_hardware() failed.)\n", "src/UnifiedPipeline");
  stop_hardware();
  return false;
}

void UnifiedPipeline::stop_hardware() {
  static_cast<void>(frame_info_.upload_trace(false, GXV::FrameInfoBuffer::kFilePath));
}

void UnifiedPipeline::on_link_ready() {
  workloop.runAction([&] { link_ready_gated(false); });
}
void UnifiedPipeline::on_link_stopped() {
  workloop.runAction([&] { pipe_.on_panel_stopped(); });
}
void UnifiedPipeline::set_earliest_light_up_time(u64 time) {
  workloop.runAction([&] { lighting_.set_earliest_light_up_time(time); });
}
void UnifiedPipeline::become_headless_gated() {
  log_error("GXV: Setting headless %d\n", 1);
  pipe_.is_headless = true;
  signal_swap_begin();
}

void UnifiedPipeline::removeProperty(const char* name) {
  published_.remove(name);
  if (!link_calls_allowed) HostServices::instance().framebuffer->remove(name);
}

u32 UnifiedPipeline::query_host_D105() const { return call_host(driver_calls::display_number); }

// Reads a property from the image's own configuration. If it is not there, asks the host for it.
bool UnifiedPipeline::read_node_u32_array(const char* name, std::span<u32> values) {
  if (read_config_u32_array(name, values) > 0) return true;
  ConfigValues figures{};
  if (!link_calls_allowed || values.empty() || values.size() > figures.size()) return false;
  std::ranges::copy(values, figures.begin());
  const u32 count = static_cast<u32>(values.size());
  if (!(call_host(driver_calls::read_config_values, name, count, InOut<ConfigValues>{&figures}) & 1))
    return false;
  std::ranges::copy_n(figures.begin(), count, values.begin());
  return true;
}
