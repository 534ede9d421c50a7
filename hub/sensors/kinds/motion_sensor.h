// Base class of accelerometers, gyroscopes and magnetometers: samples with three axes and a calibration, which the host
// can load in several steps.
#pragma once
#include "hub/sensors/base/sensor.h"
#include "hub/sensors/kinds/perturbation.h"
#include "hub/sensors/kinds/transform.h"

enum MotionProperty : u32 {
  kFilter = 4,
  kRange = 6,  // the chip's range; setting it does not change the full scale with which samples are converted
  kCalibrationMatrix = 11,
  kCompactCalibrationMatrix = 24,
  kOffsets = 26,  // three s32 in the units of the uncalibrated samples; when set, after 8 unused bytes
  kSoftIron = 29,
  kCalibration = 39,
  kRangeTable = 54,
  kFilterTable = 55,
  // u32 version (0 or 1; version 0 is ignored after version 1), u32 full scale, matrix. The first matrix replaces that
  // of the calibration, so it must also contain the sensor's scale (see kCalibrationMatrix). Later ones are multiplied
  // with it; they have 16 fractional bits. For version 0 and a full scale of 8, an accelerometer selects 32 g instead,
  // so the matrix must contain the scale for 32 g.
  kScaledOrientationMatrix = 75,
  kOrientationMatrix = 76,  // u32 version, matrix
  kKeepStatistics = 82,
  kStatistics = 83,
  kChipMode = 226,
  kGroupDelay = 227,  // u64 microseconds between an event and the chip's sample of it
};

struct MotionStatistics {
  struct Range {
    s32 least, most;
  };

  u32 samples;
  std::array<Range, 3> axes;
  u32 min_spacing, max_spacing;  // in microseconds
  u32 min_latency, max_latency;
  u32 unused;
  u32 events;
};
static_assert(sizeof(MotionStatistics) == 52);

class VelkoImuSensor : public FervonSensor {
 public:
  constexpr VelkoImuSensor(SensorController& controller, u8 usage)
      : FervonSensor(controller, sizeof(SensorReport)), usage_(usage) {}

  virtual IoStatus setFullScale(u32 /*range*/) { return IoStatus::unsupported; }
  virtual IoStatus getFullScale(u32& /*range*/) { return IoStatus::unsupported; }
  // Converts the chip's counts to calibrated values.
  virtual Axes convertSample(const Axes& counts, s32 divisor) const;

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  bool matchesUsage(u32 page, u32 usage) override;
  IoStatus checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) override;

  SensorReport buildSampleReport(u16 type, u64 time, u32 temperature, const Axes& values, bool is_event);
  // Passes the sample to the pipeline.
  void emitSample(u16 type, u64 time, u32 temperature, const Axes& values);
  // Sets whether emit_periodic_sample() passes samples to the pipeline (true) or directly to the sensor's controller
  // (false).
  void send_samples_to_pipeline(bool on) { uses_pipeline_ = on; }
  void emitSampleDirect(u16 type, u64 time, u32 temperature, const Axes& values, bool is_event = false);

  u32 full_scale() const { return full_scale_; }
  // Returns whether there is a calibration other than a plain matrix.
  bool is_calibrated() const { return calibration_source_ > kFromMatrix || version_ > 0; }

  void set_uncalibrated_scale(u32 scale) {
    if (calibration_source_ == kNone) transform_.matrix = diagonal(static_cast<s32>(scale));
  }

  u32 calibration_full_scale = 0;  // range for which the calibration was made; set by the driver

 protected:
  ~VelkoImuSensor() = default;

  void emit_periodic_sample(u16 type, u64 time, u32 temperature, const Axes& values) {
    if (skip_unneeded_sample(time, values)) return;
    if (uses_pipeline_)
      emitSample(type, time, temperature, values);
    else
      emitSampleDirect(type, time, temperature, values);
  }

  Transform3 transform_ = HMX_transform3_init(1 << 16);
  u32 full_scale_ = 0;

 private:
  // Source of a calibration. A calibration never replaces one whose source has a higher number.
  enum CalibrationSource : s32 { kNone = -1, kFromMatrix = 1, kFromRecord = 2, kFromOrientation = 3 };

  IoStatus calibrate(CalibrationSource source, s32 version, u32 full_scale, const Matrix3& matrix);
  IoStatus set_matrix(Reader data);
  IoStatus set_calibration(Reader data);
  IoStatus set_orientation(Reader data, bool has_full_scale);
  IoStatus apply_full_scale(u32 level, u32 full_scale);
  IoStatus set_offsets(Reader data);
  IoStatus write_calibration(Writer& out);
  bool skip_unneeded_sample(u64 time, const Axes& values);
  void add_test_disturbance(Axes& values, u64& time) const;
  void count(const Axes& values, u64 time, bool is_event);

  const u8 usage_;
  s32 calibration_source_ = kNone, version_ = -1;
  u64 last_counted_ = 0;
  bool keeps_statistics_ = false, uses_pipeline_ = false;
  MotionStatistics statistics_{};
  std::array<HMX_test_value, 3> axis_perturbations_{};
  HMX_test_value time_perturbation_{};
};

// Common part of accelerometers and gyroscopes, whose chips have selectable ranges, filters and modes.
class InertialSensor : public VelkoImuSensor {
 public:
  using VelkoImuSensor::VelkoImuSensor;

  virtual IoStatus getRangeTable(Writer&) { return IoStatus::unsupported; }
  virtual IoStatus getFilterTable(Writer&) { return IoStatus::unsupported; }
  virtual IoStatus applyFullScale(u32 /*range*/) { return IoStatus::unsupported; }
  virtual IoStatus readFullScale(u32& /*range*/) { return IoStatus::unsupported; }
  virtual IoStatus setFilter(u32) { return IoStatus::unsupported; }
  virtual IoStatus getFilter(u32&) { return IoStatus::unsupported; }
  virtual IoStatus setChipMode(u32) { return IoStatus::unsupported; }
  virtual IoStatus getChipMode(u32&) { return IoStatus::unsupported; }

  IoStatus setFullScale(u32 range) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;

 protected:
  ~InertialSensor() = default;

  IoStatus set_defaults(u32 full_scale, u32 warm_up, u32 calibration_scale, u64 group_delay);

  u64 group_delay_ = 0;
};
