// Starts the display for the host's boot loader, and stops it.
#include <array>
#include <cstdio>
#include <cstring>

#include "display/library/log.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/platform/gxv_boot_args.h"
#include "display/registry/runtime_properties.h"

// The reasons why the display did not start. They are also stored here, so that they can be found in memory if the log
// was not read.
constinit std::array<char, 1024> display_boot_failures{};

bool UnifiedPipeline::boot_failure(const char* reason) const {
  if (gxv_boot_args_available()) {
    const std::size_t used = strnlen(display_boot_failures.data(), display_boot_failures.size() - 1);
    std::snprintf(&display_boot_failures[used], display_boot_failures.size() - used, "%s\n", reason);
  }
  log_error("%s\n", reason);
  if (boot_options_.panics_on_failure) KSQ_abort("DISPLAY DRIVER FAILED TO LOAD");
  return false;
}

bool UnifiedPipeline::start_ignix() {
  if (is_ready_) return true;
  boot_options_ = GXV::BootOptions::read();
  if (boot_options_.is_disabled) return boot_failure("Display disabled using boot-arg gxv_disable_display");
  if (!start_hardware()) return boot_failure("start_hardware failed");
  is_ready_ = true;
  parse_RTP_boot_args();
  return true;
}

void UnifiedPipeline::parse_RTP_boot_args() {
  for (u32 id = 0; id < GXV::kRuntimePropertyCount; ++id) {
    const char* const name = GXV::runtime_properties[id].boot_argument;
    u32 value = 0;
    if (!gxv_get_boot_arg(name, &value, sizeof value)) continue;
    if (const GXVStatus status = applyProperty(id, value); status != GXV_OK)
      log_error("%s: applying boot-arg RTP %s with value 0x%x returned 0x%x\n",
                "void Gexpo::parse_RTP_boot_args()", name, value, status);
  }
}

// Waits for the swap that is being shown, and drops all other swaps.
void UnifiedPipeline::finish_or_drop_swaps() {
  // A power change that waits for this thread completes the swaps itself; waiting for it here would be a deadlock.
  if (!power_.caller_may_wait()) return;
  const GXV::DisplayPower::PowerSequence sequence(power_);
  await_pending_swap();
  static_cast<void>(flush_swaps());
}

void UnifiedPipeline::stop() {
  workloop.runAction([this] {
    pipe_.vsh().abort_measurement();
    end_frame_pacing();
    // Otherwise the default picture might wait forever behind swaps whose layers the host never reports as ready.
    finish_or_drop_swaps();
    static_cast<void>(show_default_picture_and_wait(kShowDefaultPicture));
    begin_stop();
    static_cast<void>(power_.set_display_state_gated({.enabled = 0, .powered = 0}));
    default_framebuffer_ = nullptr;
    swap_queue_.cancel_all_started_swaps();
    presenter_.displayed.clear();
    reset_host_settings();
    pipe_.enable_counters({});
    pipe_.burn_in().await_history();
    stop_hardware();
    debug_memory_ = nullptr;
  });
}
