#include "hub/motion/elevation/estimator.h"

#include <algorithm>

#include "hub/motion/maths/altitude.h"

bool QVRElevationEstimator::add(const PressureSample& sample) {
  temperature_tenths_ = static_cast<s16>(sample.temperature * 10);
  const bool is_new = pressure_.add(sample.pressure, sample.time) && pressure_.newest().time > last_output_;
  largest_range_ = std::max(largest_range_, pressure_.newest().range);
  if (is_new) handle_smoothed_pressure();
  return is_new;
}

void QVRElevationEstimator::handle_smoothed_pressure() {
  constexpr u64 kMaxGapTime = 500'000;
  const auto [pressure, range, time] = pressure_.newest();
  const u64 passed = time - last_output_;
  if (std::exchange(is_recalibrated_, false)) {
    floors.rates.clear();
    last_pressure_ = pressure;
    last_altitude_ = altitude_from_pressure(pressure);
  }
  if (passed < kMaxGapTime)
    floors.rates.add(altitude_from_pressure(pressure));
  else
    floors.rates.clear();
  pressure_rate_ =
      last_pressure_ == 0 ? 0 : std::fabs(pressure - last_pressure_) * 1e6f / static_cast<float>(passed);
  last_pressure_ = pressure;
  last_output_ = time;
  pressure_sum_ += pressure;
  ++pressure_count_;
}

void QVRElevationEstimator::restart(ElevationFlag reason) {
  pressure_.reset();
  floors.flags |= reason;
  largest_range_ = -1;
}

void QVRElevationEstimator::recalibrate() {
  pressure_.reset();
  is_recalibrated_ = true;
}

ElevationRecord QVRElevationEstimator::update(const StepRecord& steps,
                                              const QVRBarometerWetDetector::Movement* movement) {
  update_wet_state(steps, movement);
  if (last_pressure_ > 0) {
    add_altitude(altitude_from_pressure(last_pressure_));
    if (!is_disturbed()) {
      track_.add(steps, {ascended_ - descended_, last_output_});
      floors.update(steps.time);
      climbs.update(steps.time);
    }
  }
  return make_record();
}

void QVRElevationEstimator::update_wet_state(const StepRecord& steps,
                                             const QVRBarometerWetDetector::Movement* movement) {
  if (!movement) return;
  wet_.update(pressure_, *movement, steps.sum50_level > 2 && steps.y_soft50_level > 1);
  if (!wet_.is_wet() && !is_forced_wet) return;
  floors.flags |= kIsWet;
  climbs.restart_measurement();
}

void QVRElevationEstimator::add_altitude(float altitude) {
  if (has_altitude_) {
    const float rise = altitude - last_altitude_;
    (rise > 0 ? ascended_ : descended_) += std::fabs(rise);
  }
  has_altitude_ = true;
  last_altitude_ = altitude;
}

bool QVRElevationEstimator::is_disturbed() {
  constexpr float kMaxRange = 275;  // in pascals within a second
  constexpr u8 kEnough = 2;
  if (!checks_noise)
    noise_count_ = 0;
  else if (largest_range_ > kMaxRange)
    noise_count_ = std::min<u8>(noise_count_ + 1, kEnough);
  else if (noise_count_)
    --noise_count_;
  if (noise_count_ == kEnough) was_disturbed_ = true;
  if (!was_disturbed_) return false;
  if (noise_count_) return true;

  was_disturbed_ = false;
  track_.clear();
  floors.flags = static_cast<u16>((floors.flags & 0xFF00) | kElevationTrackRestarted);
  floors.restart();
  climbs.restart_measurement();
  return false;
}

ElevationRecord QVRElevationEstimator::make_record() {
  const auto centimetres = [](float metres) { return static_cast<u32>(metres * 100); };
  ElevationRecord record{
      .pressure_range = std::exchange(largest_range_, -1),
      .direction = floors.climbDirection(),
      .flags = std::exchange(floors.flags, 0),
      .temperature = temperature_tenths_,
      .pressure = pressure_count_ ? pressure_sum_ / static_cast<float>(pressure_count_) : 0};
  if (last_pressure_ > 0) {
    record.floors_up = floors.floors_up();
    record.floors_down = floors.floors_down();
    record.ascended = centimetres(ascended_);
    record.descended = centimetres(descended_);
  }
  pressure_sum_ = 0;
  pressure_count_ = 0;
  return record;
}
