// Starts the functions of the pipe that need the host's driver.
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/platform/gxv_boot_args.h"
#include "display/protocol/driver_calls.h"

namespace GXV {

bool UPPipe::late_init_tarmac() {
  if (!start_burn_in_compensation()) return false;
  subpixels_.load();
  panel_settings_.load_voltages();
  pixel_compensation_.set_panel_size(width, height);
  run_modes_.select_mode();
  return true;
}

// Selects where the history of the panel's wear is stored. The setting is published, because the host's driver reads it
// when it starts.
void UPPipe::choose_burn_in_processor() {
  const bool has_help = system_type != kSecondaryDisplaySystem;  // whether the host stores the history
  burn_in_option_ =
      gxv_boot_arg("bics_mode", has_help ? BICProcessor::kHostAssisted : BICProcessor::kOnDevice);
  if (burn_in_option_ > BICProcessor::kOnDevice) {
    log_error("GXV %s: Illegal bics mode requested; setting secure mode\n", "set_bics_mode");
    burn_in_option_ = BICProcessor::kHostAssisted;
  }
  publish("bics_mode", burn_in_option_);
  publish("GXVBICSType", 1);
}

bool UPPipe::start_burn_in_compensation() {
  if (is_headless) return true;
  burn_in_.set_statistics_allowed(call_host(driver_calls::takes_burn_in_statistics));
  if (burn_in_.has_processor()) return true;
  reload_bics_param_set(*this);
  if (!burn_in_.set_processor(BICProcessor::create(burn_in_option_))) {
    log_error("GXV %s: Failed to allocate BIC processor\n", "start_burn_in");
    return false;
  }
  if (!burn_in_.alloc_early_buffers() || !burn_in_.alloc_late_buffers()) {
    log_error("GXV %s: Failed to allocate UPBlock_BICS buffers\n", "start_burn_in");
    // Removes the burn-in processor, so that the host can try again to start it.
    static_cast<void>(burn_in_.set_processor(nullptr));
    return false;
  }
  if (const auto image = std::exchange(first_compensation_, nullptr))
    burn_in_.deploy_bic({reinterpret_cast<const u32*>(image->data()), image->length() / sizeof(u32)});
  return true;
}

GXVStatus UPPipe::on_property_changed(RuntimeProperty, bool is_new) {
  if (is_new) mark_all_registers_dirty();
  return GXV_OK;
}

void UPPipe::set_frame_size(const DisplayTimings& timings) {
  width = timings.horizontal.active;
  height = timings.vertical.active;
  prc_.set_frame_size(width, height);
  dither_.set_size(width, height);
  timing_.set_timings(timings);
}

}  // namespace GXV
