#include "hub/motion/attitude/gyro_disturbances.h"

#include <utility>

#include "hub/motion/core/log.h"

bool GyroDisturbances::set_power_status(const BatteryStatus& battery) {
  QVR_LOG_DETAIL("SENSOR,GBE,battery status %u,%u", battery.is_charging, battery.may_charge);
  battery_may_charge_ = battery.is_charging || battery.may_charge;
  return update_charging_possibility();
}
bool GyroDisturbances::enable_charger_check(bool on) {
  checks_charger_ = on;
  return update_charging_possibility();
}

bool GyroDisturbances::update_charging_possibility() {
  const bool may_charge = checks_charger_ && battery_may_charge_;
  if (std::exchange(is_charging_possible_, may_charge) == may_charge) return false;
  QVR_LOG("[GBE] coex possible %d", may_charge);
  return true;
}

bool GyroDisturbances::set_power_status(const ChargeStatus& status) {
  status_ = status;
  return update_charger_status();
}
bool GyroDisturbances::set_power_status(const BatteryChargePath& path) {
  level_ = static_cast<s32>(path.path);
  return update_charger_status();
}

bool GyroDisturbances::update_charger_status() {
  constexpr u32 kCharges = 2;
  QVR_LOG_DETAIL("SENSOR,[GBE],charge status %u,%u,%u", status_.is_connected, status_.is_charging,
                 level_ > 0);
  const bool is_charger_inactive = !status_.is_connected || status_.is_charging != kCharges || level_ < 1;
  if (std::exchange(is_charger_inactive_, is_charger_inactive) == is_charger_inactive) return false;
  QVR_LOG("[GBE] coex cloaked %d", is_charger_inactive);
  return is_charger_inactive;
}

bool GyroDisturbances::set_disturbance(u8 bit, bool on) {
  const bool was_on = active_ & bit;
  active_ = static_cast<u8>(on ? active_ | bit : active_ & ~bit);
  return was_on && !on;
}
