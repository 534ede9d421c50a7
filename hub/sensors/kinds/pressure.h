// Base class of barometers.
#pragma once
#include "hub/sensors/base/sensor.h"
#include "hub/sensors/kinds/pressure_controller.h"

enum PressureProperty : u32 {
  kUnknownPressureSetting4 = 4,
  kUncorrected = 10,
  kPressureCalibration = 11,
  kPressureChipRecord = 208,  // property 32 returns the same
  kUnknownPressureSetting209 = 209,
  kUnknownPressureSetting210 = 210,
  // Value: PressureCompensation. Until the host has set it, the vertical filter and the recordings of impacts get no
  // pressure. The next three properties also belong to the compensation.
  kPressureCompensation = 211,
  kPressureCompensationEnabled = 213,
  kPressureCompensationSupported = 214,
  kPressureCompensationActive = 215,
};

class Pressure : public FervonSensor {
 public:
  constexpr explicit Pressure(SensorController& controller) : FervonSensor(controller) {}

  // A driver overrides these functions if its chip supports them.
  virtual IoStatus getChipRecord(Writer&) { return IoStatus::unsupported; }
  virtual IoStatus getChipValue209(u32&) { return IoStatus::unsupported; }
  virtual IoStatus setChipValue209(u32) { return IoStatus::unsupported; }
  virtual IoStatus getChipValue210(u32&) { return IoStatus::unsupported; }
  virtual IoStatus setChipValue210(u32) { return IoStatus::unsupported; }
  virtual IoStatus getChipValue4(u32&) { return IoStatus::unsupported; }
  virtual IoStatus setChipValue4(u32) { return IoStatus::unsupported; }
  virtual IoStatus setCalibrationRecord(Bytes) { return IoStatus::unsupported; }

  // The following functions are for drivers. The temperature (in degrees) and the pressure (in kilopascal) have 16
  // fractional bits.
  void emitSample(u64 time, s32 temperature, u32 pressure);

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  bool matchesUsage(u32 page, u32 usage) override;

 protected:
  ~Pressure() = default;

 private:
  IoStatus set_output_mode(OutputMode mode);
};
