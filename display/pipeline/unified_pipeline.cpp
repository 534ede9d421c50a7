#include "display/pipeline/unified_pipeline.h"

#include "display/expert/platform_expert.h"
#include "display/library/boot_arg.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/main/patches.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/host_services.h"
#include "display/service/config.h"
#include "display/video/av_link.h"
#include "kernel/host/crashlog.h"

UnifiedPipeline& UnifiedPipeline::instance() {
  static UnifiedPipeline pipeline;
  return pipeline;
}

bool UnifiedPipeline::init_ignix() {
  workloop.init("gxv_driver", 16384, 16);
  swap_begin_.init<&UnifiedPipeline::swap_begin_gated>(*this, workloop);
  frame_kick_.init<&UnifiedPipeline::kick_frame>(*this, workloop);
  delayed_begin_.init<&UnifiedPipeline::swap_begin_gated>(*this, workloop);
  headless_.init<&UnifiedPipeline::become_headless_gated>(*this, workloop);
  wake_up_.init<&UnifiedPipeline::wake_up_frame>(*this, workloop);
  flash_protection_.init<&UnifiedPipeline::flash_protection_step>(*this, workloop);
  handles_power_ = gxv_boot_arg("gxv_handle_power", 1) != 0;
  properties().holds_changes = [] { return instance().is_pacing(); };
  watch_power();
  return workloop.runAction([&] { return start_ignix(); });
}

// The host may look after the panel itself: "gxv_vistub=1".
void UnifiedPipeline::start_link() {
  const PYXExpert& expert = *PYXExpert::instance();
  constexpr u32 kNoDisplay = ~0u;
  log_error("GXV: SystemType: %d\n", pipe_.system_type);
  is_headless_ = expert.getRoleLinkType() == 0 && expert.display_id() == kNoDisplay;
  log_error("GXV: System Headless: %d\n", is_headless_);
  const bool has_stub = gxv_boot_args_available() && gxv_boot_arg("gxv_vistub", pipe_.system_type);
  Listener& listener = *this;
  if (has_stub)
    video_ = make<VideoInterfaceStub>(listener);
  else
    video_ = make<VideoInterfaceYOKA>(display_service(), listener);
}

// The boot loader has left the display running.
bool UnifiedPipeline::start_hardware() {
  const auto& name = display_patch_timing_tag.value;
  pipe_.is_external_link = PYXExpert::instance()->getRoleLinkType() >= 2;
  if (pipe_.is_external_link) setPropertyBool("external", true);
  if (!pipe_.did_boot({name.data(), strnlen(name.data(), name.size())})) return false;
  start_link();
  set_display_size(pipe_.width, pipe_.height);
  return set_display_state_gated({.enabled = 1, .powered = 1}) == GXV_OK;
}

bool UnifiedPipeline::start_tarmac_gated() {
  link_calls_allowed = true;
  if (!Gexpo::start_tarmac_gated()) return false;
  share_state();
  HostServices::instance().connect();
  properties().flush();
  figures_.flush();
  pipe_.learn_screen_space();
  static_cast<void>(pipe_.read_limits());
  call_host(driver_calls::services_known);
  if (!call_host(driver_calls::may_start)) {
    log_error("%s: start_hardware_boot failed.\n", __func__);
    return false;
  }
  refresh_digital_out_mode();
  if (is_plugged_) {
    log_error("%s: trigger pending HPD notification\n", __func__);
    introduce_display();
  }
  static_cast<void>(reset_default_swaps());
  FrameTiming timing;
  get_refresh_timing(&timing, has_fixed_rate);
  if (!reporters_) reporters_ = GXV::UPReporterMgr::create(timing[1]);
  if (!reporters_) log_error("GXV %s: Could not create stats reporter\n", __func__);
  pipe_.start_picture_statistics(timing[1]);
  return true;
}

void UnifiedPipeline::link_ready() {
  workloop.runAction([&] { link_ready_gated(false); });
}
void UnifiedPipeline::become_headless_gated() {
  log_error("GXV: Setting headless %d\n", 1);
  is_headless_ = true;
  link_ready_gated(false);
}

void UnifiedPipeline::removeProperty(const char* name) {
  figures_.remove(name);
  if (!link_calls_allowed) HostServices::instance().framebuffer->remove(name);
}

// From the image's own configuration, or the host's.
bool UnifiedPipeline::read_node_u32_array(const char* name, std::span<u32> values) {
  if (read_config_u32_array(name, values) > 0) return true;
  NodeFigures figures{};
  if (!link_calls_allowed || values.empty() || values.size() > figures.size()) return false;
  std::ranges::copy(values, figures.begin());
  const u32 count = static_cast<u32>(values.size());
  if (!(call_host(driver_calls::read_node, name, count, InOut<NodeFigures>{&figures}) & 1)) return false;
  std::ranges::copy_n(figures.begin(), count, values.begin());
  return true;
}
