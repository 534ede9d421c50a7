#include "sense/merva/device/properties.h"

#include <cstring>
#include <utility>

#include "sense/merva/device/requests.h"
#include "sense/merva/device/run_state.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/baseline.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/turning.h"

merva_cal_record merva_calibration;
MervaBoard merva_board;
HidPropertyStatus merva_property_status{.requested = 1, .invalid = 1, .pending = 1};

namespace {
bool has_range(std::span<const u8> value) {
  merva_cal_record record;
  std::memcpy(&record, value.data(), sizeof record);
  return record.longest_exposure <= kMervaLongestExposure &&
         record.longest_exposure >= record.shortest_exposure;
}

constexpr HidProperty kRows[] = {
    property(0, "device-name", merva_board.device_name),
    property(1, "board-rev", merva_board.board_revision),
    {0x8000, "cal-MvCl", &merva_calibration, sizeof merva_calibration, 1, 1, 0xAA, has_range},
};

// Besides our own reports, the turns since the last one are those of a dial, for hosts that know nothing else.
constexpr u8 kReports[] = {0x06, 0x0B, 0xFF, 0x09, 0x01, 0x15, 0x00, 0x26, 0xFF, 0x00, 0x75, 0x08, 0x95,
                           0x01, 0xA1, 0x01, 0x85, 0x31, 0x09, 0x31, 0x76, 0x58, 0x00, 0x82, 0x22, 0x01,
                           0x85, 0x41, 0x09, 0x41, 0x76, 0x78, 0x07, 0x82, 0x22, 0x01, 0x85, 0x42, 0x09,
                           0x42, 0x76, 0x80, 0x00, 0x82, 0x22, 0x01, 0x85, 0x81, 0x09, 0x81, 0x76, 0x38,
                           0x05, 0x82, 0x22, 0x01, 0x85, 0x01, 0x09, 0x01, 0x76, 0x78, 0x00, 0x82, 0x22,
                           0x01, 0x0B, 0x37, 0x00, 0x01, 0x00, 0x75, 0x10, 0x16, 0x01, 0x80, 0x26, 0xFF,
                           0x7F, 0x37, 0x12, 0x00, 0xF7, 0xFF, 0x47, 0xEE, 0xFF, 0x08, 0x00, 0x55, 0x0F,
                           0x65, 0x44, 0x81, 0x66, 0x09, 0x01, 0x76, 0x68, 0x00, 0x82, 0x22, 0x01, 0xC0};
static_assert(sizeof kReports == 104);

// Whether the chip has taken it.
bool use_exposures() {
  merva_exposure.limit = merva_calibration.longest_exposure;
  std::ranges::fill(merva_exposure.profiles, merva_calibration.shortest_exposure);
  merva_exposure_begin();
  return merva_chip_read_reg(kMervaExposure) == merva_exposure_word;
}
}  // namespace

void merva_properties_apply() {
  const LockGuard guard(merva_lock);
  if (std::exchange(merva_is_calibrated, true)) return;
  const bool has_worked = use_exposures();
  merva_baselines.calibrate(merva_calibration.dark);
  merva_settings.calibrated();
  merva_rotation_reset();
  merva_speed_reset();
  comm_iface_notify_state(kMerva, !has_worked);
}

constinit const hid_device kMervaDevice{.requests = {.rows = {}, .otherwise = merva_hid_request_handler},
                                        .reports = kReports,
                                        .properties = {kRows, &merva_property_status},
                                        .trigger = merva_properties_apply};
