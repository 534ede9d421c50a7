// Estimates the floors and the height that the wearer has climbed, from the air pressure and the steps.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/elevation/climb_counter.h"
#include "hub/motion/elevation/elevation_record.h"
#include "hub/motion/elevation/floor_counter.h"
#include "hub/motion/elevation/pressure_smoother.h"
#include "hub/motion/elevation/wet_detector.h"

class QVRElevationEstimator {
 public:
  constexpr QVRElevationEstimator() = default;

  bool add(const PressureSample& sample);  // returns whether there is a new smoothed pressure
  // Returns the new totals. Must be called once for each step record. `movement` is null if the movement of the arm is
  // unknown.
  ElevationRecord update(const StepRecord& steps, const QVRBarometerWetDetector::Movement* movement);
  void restart(ElevationFlag reason);  // must be called when the sensor was off or will be switched off
  // Must be called when the pressures of the following samples are corrected in another way. The difference to earlier
  // pressures then does not count as a climb.
  void recalibrate();

  const SmoothedPressure& smoothed_pressure() const { return pressure_.newest(); }
  float pressureRate() const { return pressure_rate_; }  // in pascals a second
  float temperature() const { return static_cast<float>(temperature_tenths_) * 0.1f; }
  void clear_temperature() { temperature_tenths_ = kUnknownTemperature; }

  // The host sets `checks_noise` during workouts: strong changes of the pressure then count as disturbances. It sets
  // `is_forced_wet` to report the watch as wet.
  bool checks_noise = false, is_forced_wet = false;

 private:
  static constexpr s16 kUnknownTemperature = 0x7FFF;

  void handle_smoothed_pressure();
  void update_wet_state(const StepRecord& steps, const QVRBarometerWetDetector::Movement* movement);
  void add_altitude(float altitude);
  bool is_disturbed();  // whether wind or water disturb the pressure; no height is counted during that time
  ElevationRecord make_record();

  QVRPressureSmoother pressure_;
  float last_pressure_ = 0, pressure_rate_ = 0, largest_range_ = -1;
  u64 last_output_ = 0;
  bool is_recalibrated_ = false;  // there is no smoothed pressure since the last call of recalibrate()
  float pressure_sum_ = 0;        // sum of the pressures since the last record
  u32 pressure_count_ = 0;
  s16 temperature_tenths_ = kUnknownTemperature;

  bool has_altitude_ = false;
  float last_altitude_ = 0, ascended_ = 0, descended_ = 0;  // in metres
  u8 noise_count_ = 0;
  bool was_disturbed_ = false;

  QVRBarometerWetDetector wet_;
  ElevationHistory track_;

 public:
  QVRFloorCounter floors{track_};
  QVRClimbCounter climbs{track_};
};
