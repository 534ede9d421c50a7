// Loads the calibration data that were measured in the factory. They may become available or change while the display
// is running.
#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "display/pipeline/pipe/pipe.h"

namespace GXV {

namespace {
// Used for calibrations that only other panels have. Loads nothing, but returns true, because this is not a failure.
bool skip_calibration(UPPipe&) { return true; }
}  // namespace

// For each calibration: the name of the property that contains its data, and the function that loads it.
const UPPipe::Calibration UPPipe::kCalibrations[] = {
    {"primary-calibration-matrix",
     [](UPPipe& pipe) {
       return pipe.colour_.load_calibration(pipe.read_host_product_property("primary-calibration-matrix"));
     }},
    {"backlight-calibration-parameters", [](UPPipe& pipe) { return pipe.brightness_.update_limits(); }},
    // The new calibration may give the panel's brightness values another meaning, so the brightness is set again.
    {"display-backlight-compensation-v1",
     [](UPPipe& pipe) {
       pipe.brightness_.rewrite_brightness();
       return pipe.compensation_.backlight.load();
     }},
    {"display-temp-compensation",
     [](UPPipe& pipe) {
       const bool is_measured = pipe.compensation_.temperature.load();
       return pipe.compensation_.temperatures.load() && is_measured;
     }},
    {"gamma-calibration-lut", [](UPPipe& pipe) { return pipe.prc_.regenerate_luts(); }},
    {"wusk-t0-data", [](UPPipe& pipe) { return pipe.vsh_.load_calibration() == GXV_OK; }, true},
    {"display-vsh-comp", [](UPPipe& pipe) { return pipe.vsh_.restore_vsh_value(); }, true},
    {"dbv-vp-lut", [](UPPipe& pipe) { return pipe.panel_settings_.load_voltages(); }},
    // load_voltages() also reads `dbv-vph`, `dbv-vpm` and `dbv-vpl`. These tables need no entries here, because the
    // host publishes them before `dbv-vpdig`.
    {"dbv-vpdig", [](UPPipe& pipe) { return pipe.panel_settings_.load_voltages(); }},
    {"bics-param-set", reload_bics_param_set, true},
    {"tembrel*", reload_bics_param_set, true},
    {"twod-uc-compensation", skip_calibration},
    {"display-data-adcl", skip_calibration},
    {"vcom-uniformity-compensation", skip_calibration},
    {"color-accuracy-index", skip_calibration},
    {"vbatt-current", skip_calibration},
    {"dcvrr-a", skip_calibration, true},
    {"dcvrr-b", skip_calibration, true},
    {"dcvrr-c", skip_calibration, true},
    {"dcvrr-d", skip_calibration, true},
    {"apt-version-control", skip_calibration, true},
};

bool UPPipe::reload_bics_param_set(UPPipe& pipe) {
  const BicParams& panel = bics_params(pipe.read_node_u32("bics-param-set", 0));
  pipe.burn_in_.set_config(panel);
  pipe.picture_level_.set_colour_shares(panel.picture_share);
  return true;
}

// Called when a calibration has changed. Loads it later: the framebuffer may be waiting for this thread, so waiting for
// the framebuffer's gate here would be a deadlock.
void UPPipe::on_calibration_changed(std::string_view key) {
  const auto* const found =
      std::ranges::find_if(kCalibrations, [&](const Calibration& each) { return each.matches(key); });
  if (found == std::end(kCalibrations)) return;
  if (found->is_announced) log_error("GXV: %.*s loading!\n", static_cast<int>(key.size()), key.data());
  __atomic_or_fetch(&changed_calibrations_, 1u << (found - kCalibrations), __ATOMIC_RELEASE);
  load_calibrations_.trigger();
}

void UPPipe::load_calibrations() {
  const u32 changed = __atomic_exchange_n(&changed_calibrations_, 0, __ATOMIC_ACQUIRE);
  for (const Calibration& calibration : kCalibrations) {
    if (!(changed >> (&calibration - kCalibrations) & 1)) continue;
    if (!calibration.load(*this)) log_error("GXV: %s load failed!\n", calibration.key.data());
    // Requested even after a failure, because default values may have replaced the previous calibration.
    request_kpe();
  }
}

}  // namespace GXV
