// What the pipe starts with the host's help, when its driver is there, and what follows the display's brightness.
#include "display/library/boot_arg.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/pipe.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/host_services.h"
#include "display/service/brightness.h"

namespace GXV {

bool UPPipe::late_init_tarmac() {
  if (!start_burn_in()) return false;
  subpixels_.load();
  pixel_compensation_.set_panel_size(width, height);
  run_modes_.choose();
  return true;
}

bool UPPipe::start_burn_in() {
  if (!burn_in_.can_access_hw() || burn_in_.has_processor()) return true;
  u32 option = gxv_boot_arg("bics_mode", BICProcessor::kHostAssisted);
  if (option > BICProcessor::kOnDevice) {
    log_error("GXV %s: Illegal bics mode requested; setting secure mode\n", "set_bics_mode");
    option = BICProcessor::kHostAssisted;
  }
  publish("bics_mode", option);
  publish("GXVBICSType", 1);
  burn_in_.set_config(bics_params(read_node("bics-param-set", 0)));
  burn_in_.set_statistics_allowed(call_host(driver_calls::takes_burn_in_statistics));
  if (!burn_in_.set_processor(BICProcessor::create(option))) {
    log_error("GXV %s: Failed to allocate BIC processor\n", __func__);
    return false;
  }
  if (!burn_in_.alloc_early_buffers() || !burn_in_.alloc_late_buffers()) {
    log_error("GXV %s: Failed to allocate UPBlock_BICS buffers\n", __func__);
    return false;
  }
  if (const auto image = std::exchange(first_compensation_, nullptr))
    burn_in_.deploy_bic({reinterpret_cast<const u32*>(image->data()), image->length() / sizeof(u32)});
  return true;
}

GXVStatus UPPipe::property_changed(RuntimeProperty id, bool is_new) {
  if (!is_new) return GXV_OK;
  if (id == RuntimeProperty::brightnessLevel)
    brightness_changed(brightness_);
  else
    require_full_program();
  return GXV_OK;
}

// Whoever tells of it may be one for whom the framebuffer waits.
void UPPipe::brightness_code_changed(u16 code) {
  __atomic_store_n(&brightness_code_, code, __ATOMIC_RELAXED);
  tell_brightness_code_.trigger();
}
void UPPipe::tell_brightness_code() {
  panel_settings_.set_brightness(__atomic_load_n(&brightness_code_, __ATOMIC_RELAXED),
                                 brightness_scale_.is_dimmed_digitally());
}

void UPPipe::show_nits(float nits) {
  if (backlight_worker_->startThreadWithAction([nits] { show_brightness(nits); }) != GXV_OK)
    brightness_scale_.forget();
}

void UPPipe::set_frame(const DisplayTimings& timings) {
  width = timings.horizontal.active;
  height = timings.vertical.active;
  prc_.set_frame_size(width, height);
  timing_.set_timings(timings);
}

GXVStatus UPPipe::refresh_temperature_services() {
  const auto unit = HostServices::instance().getPowerUnitService();
  if (has_read_temperature_ || !unit) return GXV_OK;
  const auto hundredths = unit->read(UPIOSvcProxy::kLongWord, "Temperature");
  if (!hundredths) return GXV_OK;
  const s32 degrees = static_cast<s32>((static_cast<u32>(*hundredths) << 16) / 100);
  compensation_.temperature.set_temperature(degrees);
  compensation_.temperatures.reset_default_grid(degrees);
  has_read_temperature_ = true;
  return GXV_OK;
}
GXVStatus UPPipe::refresh_brightness_service() {
  compensation_.backlight.load();
  return GXV_OK;
}

void UPPipe::panel_was_lit() {
  brightness_scale_.forget();
  brightness_scale_.update_brightness_scale();
}

void UPPipe::set_panel_temperatures(const std::array<s32, 4>& temperatures, s32 average) {
  panel_settings_.set_temperature(average);
  compensation_.temperature.set_region_temperatures(temperatures);
  request_kpe();
}

void UPPipe::brightness_changed(u32 nits) {
  burn_in_.set_level(nits);
  subpixels_.set_brightness(nits);
  compensation_.set_level(nits);
  if (is_lcd) pixel_compensation_.set_dim(nits);
  vsh_.on_brightness_change(nits);
  brightness_scale_.brightness_changed(nits);
}

}  // namespace GXV
