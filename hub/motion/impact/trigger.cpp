#include "hub/motion/impact/trigger.h"

#include "hub/motion/core/log.h"

namespace {
constexpr float kGravity = 9.80665f;
constexpr u64 kMaxSampleGap = 150'000;  // in microseconds
}  // namespace

void ImpactTrigger::RunningMaximum::push(float value) {
  values_.push(value);
  if (value >= highest_) {
    highest_ = value;
    age_ = 0;
  } else if (++age_ >= values_.capacity()) {
    highest_ = values_.at(0);
    for (u32 i = 0; i < values_.count(); ++i)
      if (values_.at(i) >= highest_) {
        highest_ = values_.at(i);
        age_ = values_.count() - 1 - i;
      }
  }
}

void ImpactTrigger::set_thresholds(const ImpactThresholds& wanted) {
  const auto [coupled, uncoupled] = wanted;
  QVR_LOG("[Tessel] Changing coupled/uncoupled thresholds to %f/%f\n", coupled, uncoupled);
  result_.coupledThreshold = coupled;
  result_.uncoupledThreshold = uncoupled;
}

void ImpactTrigger::reset() {
  inertial_.clear();
  speeds_.clear();
  velocity_ = {};
  is_ready_ = false;
  last_trigger_ = 0;
  if (accelerations_.count())
    QVR_LOG("[Tessel] reset accel pre alignment queue %llu ~ %llu", accelerations_.at(0).time,
            accelerations_.newest().time);
  if (motions_.count())
    QVR_LOG("[Tessel] reset DM pre alignment queue %llu ~ %llu", motions_.at(0).time, motions_.newest().time);
  accelerations_.clear();
  motions_.clear();
}

// Discards all samples, including the time of the last one. Otherwise, the first sample after a pause would look like
// the end of a gap in the samples, and a gap cancels an impact that the host has requested with force().
void ImpactTrigger::restart() {
  reset();
  last_ = {};
}

void ImpactTrigger::add_motion(const DeviceMotionSample& motion) {
  if (motions_.is_full()) {
    QVR_LOG("[Tessel] DM queue full, reset; DM time: %llu", motion.time);
    reset();
    return;
  }
  motions_.push({motion.attitude, motion.time});
}

std::optional<TesselTriggerResult> ImpactTrigger::add_acceleration(const AccelerometerSample& sample) {
  const bool continues = bridge_gap_before(sample);
  last_ = sample;
  if (!continues) return {};
  accelerations_.push(sample);
  result_.path = 0;
  if (!alignAccelDM()) return {};
  result_.time = sample.time;
  return result_;
}

// Checks the time of a sample. Returns false after a gap in the samples. A single missing sample is interpolated.
bool ImpactTrigger::bridge_gap_before(const AccelerometerSample& sample) {
  constexpr u64 kGap = 4375, kLong = 3125;
  if (!last_.time) return true;
  const u64 passed = sample.time - last_.time;
  if (accelerations_.is_full()) {
    QVR_LOG("[Tessel] accel queue full @ %lld, %llu; reset; DM queue size %u", passed, sample.time,
            motions_.count());
    reset();
  }
  if (passed >= kGap) {
    QVR_LOG("[Tessel] accel gap %llu reset", passed);
    reset();
    forced_path_ = 0;
    return false;
  }
  if (passed >= kLong) {
    QVR_LOG("[Tessel] cannot interpolate because dT %llu large", passed);
    accelerations_.push({last_.acceleration, last_.time + passed / 2});
  }
  return true;
}

u32 ImpactTrigger::find_first_motion_from(u64 time) const {
  u32 i = 0;
  while (motions_.at(i).time < time) ++i;
  return i;
}

bool ImpactTrigger::alignAccelDM() {
  bool has_fired = false;
  while (accelerations_.count() && motions_.count()) {
    const AccelerometerSample sample = accelerations_.at(0);
    const u64 oldest = motions_.at(0).time;
    if (sample.time + kMaxSampleGap < oldest) {
      accelerations_.drop_oldest();
      QVR_LOG("[Tessel] old accel %llu vs DM %llu, discarding", sample.time, oldest);
      reset();
      break;
    }
    if (oldest + kMaxSampleGap < sample.time) {
      QVR_LOG("[Tessel] old DM %llu old vs accel %llu, discarding", oldest, sample.time);
      motions_.drop_oldest();
      continue;
    }
    if (motions_.newest().time < sample.time) break;
    const u32 after = find_first_motion_from(sample.time);
    for (u32 i = 1; i < after; ++i) motions_.drop_oldest();
    u32 nearer = 0;
    if (after) {
      const u64 before_it = time_difference(motions_.at(0).time, sample.time);
      const u64 behind_it = time_difference(motions_.at(1).time, sample.time);
      if (before_it > kMaxSampleGap && behind_it > kMaxSampleGap) {
        QVR_LOG("[Tessel] old dT idx %u, dist_before %llu, dist_after %llu", after, before_it, behind_it);
        continue;
      }
      nearer = before_it < behind_it ? 0 : 1;
    }
    has_fired |= evaluate_sample(sample, motions_.at(nearer));
    accelerations_.drop_oldest();
  }
  return has_fired;
}

void ImpactTrigger::integrate_acceleration(Vector3 acceleration) {
  constexpr float kStep = 0.00125f;  // in seconds
  constexpr u32 kWindow = 240;       // in samples
  const auto gain = [](Vector3 a) { return kStep * kGravity * Vector3{a.x, a.y, 0}; };
  inertial_.push(acceleration);
  velocity_ = speeds_.is_empty() ? gain(acceleration) : gain(acceleration) + velocity_;
  if (inertial_.count() >= kWindow) velocity_ = velocity_ - gain(inertial_.at(inertial_.count() - kWindow));
  speeds_.push(vec3Norm(velocity_));
}

bool ImpactTrigger::evaluate_sample(const AccelerometerSample& sample, const Attitude& attitude) {
  constexpr u64 kPause = 900'001;
  // Changes of speed in m/s, as by an acceleration of 1 g for 0.3 s (the whole window) and for 0.09 s.
  constexpr float kWindow = 0.3f * kGravity, kMinWithBlow = 0.09f * kGravity;
  enum : u8 { kCoupled = 1, kUncoupled = 2 };
  const Vector3 inertial = quatRotate(attitude.attitude, sample.acceleration);
  integrate_acceleration(inertial);
  is_ready_ |= speeds_.is_full() && inertial_.is_full();
  if (!is_ready_ || sample.time - last_trigger_ < kPause) return false;

  const float peak = maxAbsComponent(inertial_.at(0)), change = speeds_.max_value();
  result_.coupled_peak = result_.uncoupled_peak = peak;
  result_.coupled_change = result_.uncoupled_change = change / kWindow;
  u8 path = forced_path_;
  result_.forced = forced_path_ > 7;
  forced_path_ = 0;
  if (change >= result_.coupledThreshold * kWindow) {
    path |= kCoupled;
    QVR_LOG("[Tessel] trigger:coupled norm inf %f, dV_max %f", peak, change);
  }
  if (peak >= result_.uncoupledThreshold && change >= kMinWithBlow) {
    path |= kUncoupled;
    QVR_LOG("[Tessel] trigger:uncoupled norm inf %f, dV_max %f", peak, change);
  }
  if (!path) return false;
  result_.path = path;
  last_trigger_ = sample.time;
  QVR_LOG("[Tessel] max delta velocity %f, inertial accel (%f, %f, %f)", change, inertial.x, inertial.y,
          inertial.z);
  return true;
}
