#include "sense/merva/device/properties.h"

#include <cstring>
#include <utility>

#include "sense/merva/device/requests.h"
#include "sense/merva/device/run_state.h"
#include "sense/merva/protocol.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/baseline.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/turning.h"

merva_cal_record merva_calibration;
MervaBoardInfo merva_board;
HidPropertyStatus merva_property_status{.requested = 1, .invalid = 1, .pending = 1};

namespace {
bool has_valid_exposure_range(std::span<const u8> value) {
  merva_cal_record record;
  std::memcpy(&record, value.data(), sizeof record);
  return record.max_exposure <= kMaxMervaExposure && record.max_exposure >= record.min_exposure;
}

constexpr HidProperty kProperties[] = {
    property(0, "device-name", merva_board.device_name),
    property(1, "board-rev", merva_board.board_revision),
    {0x8000, "cal-MvCl", &merva_calibration, sizeof merva_calibration, 1, 1, 0xAA, has_valid_exposure_range},
};

// Applies the calibrated exposures. Returns whether the chip has accepted them.
bool apply_calibrated_exposures() {
  merva_exposure.limit = merva_calibration.max_exposure;
  std::ranges::fill(merva_exposure.profiles, merva_calibration.min_exposure);
  merva_exposure_start();
  return merva_chip_read_reg(kMervaExposureRegister) == merva_exposure_word;
}
}  // namespace

void merva_properties_apply() {
  const LockGuard guard(merva_lock);
  if (std::exchange(merva_is_calibrated, true)) return;
  const bool has_worked = apply_calibrated_exposures();
  merva_baselines.calibrate(merva_calibration.dark);
  merva_settings.apply_calibrated_defaults();
  merva_rotation_reset();
  merva_speed_reset();
  comm_iface_notify_state(kMerva, !has_worked);
}

constinit const hid_device kMervaDevice{.requests = {.rows = {}, .otherwise = merva_hid_request_handler},
                                        .reports = kMervaReportDescriptor,
                                        .properties = {kProperties, &merva_property_status},
                                        .trigger = merva_properties_apply};
