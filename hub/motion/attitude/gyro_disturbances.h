// Tracks other hardware that can disturb the gyroscope, such as the battery charger. The gyroscope's bias cannot be
// measured reliably during a disturbance.
#pragma once
#include "hub/motion/core/commands.h"
#include "hub/motion/core/host_settings.h"

class GyroDisturbances {
 public:
  enum DisturbanceFlag : u8 { kCharging = 1, kBasebandLoading = 2, kHeldByHost = 4 };

  // These functions return whether earlier measurements have become invalid.
  bool enable_charger_check(bool on);
  bool set_power_status(const BatteryStatus& battery);
  bool set_power_status(const ChargeStatus& status);
  bool set_power_status(const ChargePath& path);
  bool set_baseband_loading(bool on) { return set_disturbance(kBasebandLoading, on); }
  bool set_held_by_host(bool on) { return set_disturbance(kHeldByHost, on); }

  u8 word() const { return static_cast<u8>(held_ | (may_charge_ && !is_cloaked_ ? kCharging : 0)); }
  bool prevents_estimation() const { return held_; }

 private:
  bool set_disturbance(u8 bit, bool on);
  bool update_charge_permission();
  bool update_charging();

  u8 held_ = 0;
  bool checks_charger_ = false, battery_may_charge_ = false;
  bool may_charge_ = false;  // the battery is possibly being charged, and this counts as a disturbance
  bool is_cloaked_ = true;   // the charger reports that it is not charging; overrides `may_charge_`
  ChargeStatus status_{};
  s32 level_ = 0;
};
