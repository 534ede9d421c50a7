// Base class of gyroscopes.
#pragma once
#include "hub/sensors/kinds/motion_sensor.h"

enum GyroProperty : u32 { kIgnoredProperty = 25, kKeepAwake = 208 };

class Gyro : public InertialSensor {
 public:
  using PowerHoldCallback = void (*)(bool is_held);

  constexpr explicit Gyro(SensorController& controller) : InertialSensor(controller, kGyroscopeUsage) {}

  // The following functions are for drivers.
  IoStatus setDriverDefaults(u32 full_scale, u32 calibration_scale, u64 group_delay) {
    constexpr u32 kWarmUp = 40'000;
    return set_defaults(full_scale, kWarmUp, calibration_scale, group_delay);
  }
  // Sets the function that is called when the chip has to stay awake for clients, and when this is no longer necessary.
  void set_power_hold_callback(PowerHoldCallback function) { hold_changed_ = function; }
  void processSample(u64 time, u32 temperature, const Axes& counts);

  IoStatus setProperty(u32 key, Bytes data, Client client) override;

 protected:
  ~Gyro() = default;

  void hold(u32 reason, bool on);

 private:
  PowerHoldCallback hold_changed_ = nullptr;
  u32 holds_ = 0;  // a bit for each reason to keep the chip awake
};
