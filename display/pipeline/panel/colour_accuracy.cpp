#include "display/pipeline/panel/colour_accuracy.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {

GXVStatus PanelMeasurements::init_ca_pmu() {
  if (pipe_.is_headless || pipe_.system_type == kSecondaryDisplaySystem || worker_) return GXV_OK;
  worker_ = UPAsynchronousScheduler::create("gxv_ca", 4096, 16);
  if (worker_) return GXV_OK;
  log_error("%s : UPAsynchronousScheduler allocation failed\n ",
            "virtual GXVStatus GXV::UPPipe::init_ca_pmu()");
  return GXV_NO_MEMORY;
}

void PanelMeasurements::record_colour_accuracy(const ColourAccuracy& accuracy) {
  const LockGuard guard(lock_);
  accuracy_ = accuracy;
}

void PanelMeasurements::record_panel_charge(u32 charge) {
  charge_ = charge;
  if (!std::exchange(has_extremes_, true)) lowest_charge_ = highest_charge_ = charge;
  lowest_charge_ = std::min(lowest_charge_, charge);
  highest_charge_ = std::max(highest_charge_, charge);
}

GXVStatus PanelMeasurements::on_property_changed(RuntimeProperty, bool) {
  if (resets_accuracy_) {
    if (pipe_.is_changing_mode()) return GXV_BUSY;
    save_pmu_data(true);
    resets_accuracy_.reset(false);
  }
  if (publishes_charge_) {
    pipe_.publish("PanelCharge", charge_);
    pipe_.publish("PanelChargeMin", lowest_charge_);
    pipe_.publish("PanelChargeMax", highest_charge_);
    publishes_charge_.reset(false);
  }
  if (resets_charge_) {
    lowest_charge_ = highest_charge_ = 0;
    has_extremes_ = false;
    resets_charge_.reset(false);
  }
  return GXV_OK;
}

// Stores the measurements in the system management controller. This is done by the worker thread, because that
// controller may respond slowly.
void PanelMeasurements::save_pmu_data(bool reset) {
  {
    const LockGuard guard(lock_);
    if (reset) accuracy_ = {};
  }
  if (!worker_) return;
  constexpr const char* kFailure = "%s: save_pmu_data failed with 0x%x\n";
  constexpr const char* kOperation = "GXVStatus GXV::UPPipe::save_pmu_data(bool)";
  const GXVStatus status = worker_->startThreadWithAction([this] {
    ColourAccuracyRecord memory{};
    {
      const LockGuard guard(lock_);
      memory = {accuracy_.figures, static_cast<u32>(accuracy_.sum >> 32), static_cast<u32>(accuracy_.sum),
                accuracy_.last_figure};
    }
    const u32 result = static_cast<u32>(save_(memory));
    if (!result) return;
    log_error("GXV save_pmu_data: pmu ram access write error (%x)\n", result);
    log_error(kFailure, kOperation, result);
  });
  if (status != GXV_OK) log_error(kFailure, kOperation, u32{status});
}

}  // namespace GXV
