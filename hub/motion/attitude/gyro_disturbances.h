// Tracks other hardware that can disturb the gyroscope, such as the battery charger. The gyroscope's bias cannot be
// measured reliably during a disturbance.
#pragma once
#include "hub/motion/core/commands.h"
#include "hub/motion/core/host_settings.h"

class GyroDisturbances {
 public:
  enum DisturbanceFlag : u8 { kCharging = 1, kBasebandFirmwareLoading = 2, kReportedByHost = 4 };

  // These functions return whether earlier measurements have become invalid.
  bool enable_charger_check(bool on);
  bool set_power_status(const BatteryStatus& battery);
  bool set_power_status(const ChargeStatus& status);
  bool set_power_status(const BatteryChargePath& path);
  bool set_baseband_firmware_loading(bool on) { return set_disturbance(kBasebandFirmwareLoading, on); }
  bool set_disturbance_reported_by_host(bool on) { return set_disturbance(kReportedByHost, on); }

  u8 word() const {
    return static_cast<u8>(active_ | (is_charging_possible_ && !is_charger_inactive_ ? kCharging : 0));
  }
  bool is_baseband_firmware_loading() const { return active_ & kBasebandFirmwareLoading; }
  bool prevents_estimation() const { return active_; }

 private:
  bool set_disturbance(u8 bit, bool on);
  bool update_charging_possibility();
  bool update_charger_status();

  u8 active_ = 0;
  bool checks_charger_ = false, battery_may_charge_ = false;
  // Whether the battery is possibly being charged, and this counts as a disturbance.
  bool is_charging_possible_ = false;
  // Whether the charger reports that it is not charging; overrides `is_charging_possible_`.
  bool is_charger_inactive_ = true;
  ChargeStatus status_{};
  s32 level_ = 0;
};
