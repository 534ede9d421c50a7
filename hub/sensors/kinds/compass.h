// Base class of compasses. It removes the watch's own influence on the field: magnetized material (hard iron) and
// material that distorts the field (soft iron).
#pragma once
#include "hub/sensors/kinds/motion_sensor.h"

enum CompassProperty : u32 {
  kHardIron = 215,
  kCompassStatus = 228,  // u8, specific to the driver
};

class Compass : public VelkoImuSensor {
 public:
  constexpr explicit Compass(SensorController& controller, u8 usage = kCompassUsage)
      : VelkoImuSensor(controller, usage) {}

  virtual Axes postProcess(const Axes& values) { return values; }

  // The following functions are for drivers.
  void resetOrientation() { transform_ = HMX_transform3_init(1); }
  void processSample(u64 time, u32 temperature, const Axes& counts, Bytes diagnostics = {});

  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;

 protected:
  // Whether the matrix `soft_iron_` is applied transposed or as it is; other values: not at all.
  enum SoftIronForm : u32 { kTransposed = 1, kNotTransposed = 2 };

  ~Compass() = default;

  u32 soft_iron_matrix_format() const { return soft_iron_matrix_format_; }
  const Axes& hard_iron() const { return hard_iron_; }

  u8 driver_status_ = 0;

 private:
  Matrix3 soft_iron_ = diagonal(1 << 16);
  bool has_soft_iron_ = false;
  u32 soft_iron_matrix_format_ = 0;
  Axes hard_iron_{};
};
