#include "hub/motion/gesture/signals.h"

#include "hub/motion/gesture/tilt_sign.h"

namespace {
constexpr float kMaxSampleGap = 0.1f;  // in seconds
constexpr u32 kInitialSampleCount = GravityHistory::kInitialSampleCount;

float seconds(u64 microseconds) { return static_cast<float>(microseconds) * 1e-6f; }

// Returns whether the posture before the raise allows the wrist to turn with hardly any change of gravity.
bool can_hide_wrist_turn(const ArmPosture& posture) {
  const Vector3 start = posture.gravity;
  const bool is_low = posture.kind == ArmPosture::kNotTilted && posture.pitch < -80;
  return start.x >= -0.35f && start.x <= 0.5f && start.y > 0.05f && start.z > (is_low ? -0.2f : -0.1f);
}
}  // namespace

void GestureSignals::configure(GestureMode mode) {
  constexpr struct {
    float time_constant, interval;
  } kFilters[] = {{0.01f, 0.01f}, {0.04f, 0.01f}, {0.0025f, 0.0025f}};
  gravity_filter_.configure(kFilters[mode].time_constant, kFilters[mode].interval);
}

void GestureSignals::restart() {
  tilts_.reset();
  pitches.reset();
  first_pitches_ = 0;
  pitch_steps.reset();
  magnitudes.reset();
  rates.clear();
  gravity.clear();
  gravity_filter_.restart();
  time = 0;
}

void GestureSignals::restart_gyroscope() {
  gyroscope_bias_.configure(5, 0.01f);
  gyroscope_bias_.set_state({});
  turns.reset();
  gyroscope_time = 0;
}

void GestureSignals::add_rotation(Vector3 rate, u64 now, GestureMode mode) {
  float interval = gyroscope_time ? seconds(now - gyroscope_time) : 0;
  if (mode != kWristRaisesByGyroscope) {
    turns.push(rate.y);
  } else {
    if (interval > kMaxSampleGap) {
      gyroscope_bias_.set_state({});
      interval = std::min(interval, 0.2f);
    }
    rotation = rate - gyroscope_bias_.update(rate);
    if (gyroscope_time) turns.push(interval * rotation.x);
  }
  gyroscope_time = now;
}

bool GestureSignals::is_forearm_turning() const {
  constexpr float kTurned = 15;  // in degrees within half a second
  return turns.sum() > kTurned && seconds(time - std::min(time, gyroscope_time)) < kMaxSampleGap;
}

void GestureSignals::add(Vector3 acceleration, u64 now, GestureMode mode, const GestureLimits& limits,
                         const GestureDetectorState& memory) {
  const float interval = time ? seconds(now - time) : 0;
  if (interval > kMaxSampleGap) gravity_filter_.restart();
  const Vector3 g = gravity_filter_.update(acceleration), before = recent;
  const float tilt = tilt_of(g);
  add_gravity_sample(g, interval);
  time = now;

  float sign;
  if (mode == kWristRaisesByGyroscope)
    sign = recent.y > 0.1f ? -1 : 1;
  else
    sign = TiltDirection(*this, limits, memory, tilt, before).get_sign();
  tilts_.push(tilt * sign);
  add_pitch(tilts_.mean());
}

void GestureSignals::add_pitch(float degrees) {
  const u32 n = pitches.count();
  if (n) pitch_steps.push(degrees - pitches.newest());
  if (pitches.is_full())
    first_pitches_ += pitches.values().at(kInitialSampleCount) - pitches.values().at(0);
  else if (n < kInitialSampleCount)
    first_pitches_ += degrees;
  pitches.push(degrees);
}

float GestureSignals::initial_pitch() const {
  return static_cast<float>(first_pitches_ / std::min(pitches.count(), kInitialSampleCount));
}

float GestureSignals::tilt_of(Vector3 g) const {
  const float x = g.x * g.x, y = g.y * g.y;
  const bool is_upright = std::fabs(g.x) > 0.6f;
  const float level = is_upright                ? x + y
                      : wrist_turned && g.y > 0 ? 0.4225f * (x + y)
                                                : 0.81f * x + 1.44f * y;
  return std::atan2(std::sqrt(level), -g.z) * kDegreesPerRadian;
}

void GestureSignals::add_gravity_sample(Vector3 g, float interval) {
  const bool has_last = time && gravity.count();
  const float per_second = interval < 1e-4f ? 100 : 1 / interval;
  rates.push(has_last ? per_second * (g - gravity.newest()) : Vector3());
  magnitudes.push(vec3Norm(g));
  gravity.push(g);

  recent = gravity.recent().mean();
  recent_variance = gravity.recent().variance();
  long_mean = gravity.all().mean();
  long_variance = gravity.all().variance();
}

void GestureSignals::update_features(GestureMode mode, const GestureDetectorState& memory) {
  pitch = pitches.newest();
  pitch_variance = pitches.variance();
  pitch_change = pitch_steps.sum();
  abs_x = std::fabs(recent.x);
  mean_magnitude = magnitudes.mean();
  magnitude_variance = magnitudes.variance();
  rate = rates.mean();
  outward_rate = recent.x > 0 ? rate.x : -rate.x;
  if (mode == kWristRaisesByGyroscope) return;

  const Vector3 spread = rates.variance();
  rate_spread = std::sqrt(spread.x) + std::sqrt(spread.y);
  rate_most = maxAbsComponent(rate);
  rate_rest = (sumAbs(rate) - rate_most) / 2;
  droop = -std::min(recent.y, recent.z);
  update_wrist_raise_shape(memory);
}

// Returns the newest direction of gravity with less noise, as a mean of two samples.
Vector3 GestureSignals::latest_filtered_gravity() const {
  const u32 n = gravity.count();
  return n < 4 ? gravity.newest() : (gravity.at(n - 1) + gravity.at(n - 3)) / 2;
}

void GestureSignals::update_wrist_raise_shape(const GestureDetectorState& memory) {
  const ArmPosture& posture = memory.posture;
  const Vector3 now = latest_filtered_gravity();
  const float y = std::fabs(now.y) <= 0.1f ? 0.1f : now.y;
  roll_pitch = pitch >= 45 ? std::min(pitch, std::atan(std::fabs(now.x) / y) * kDegreesPerRadian) : 0;

  const u32 n = gravity.count();
  peak_index = gravity.peak();
  peak_y = gravity.at(peak_index).y;
  y_drop = peak_y - now.y;
  const bool hides = can_hide_wrist_turn(posture);
  if (posture.is_valid() && !memory.is_arm_up() && (posture.gravity.z < 0 || hides)) {
    const Vector3 fallen_angle = posture.gravity - now;
    const float since_start = hides && fallen_angle.y < fallen_angle.z ? fallen_angle.z : fallen_angle.y;
    const bool is_central = n * 4 / 10 < peak_index && peak_index + 5 < n;
    y_drop = is_central ? (y_drop + since_start) / 2 : since_start;
  }
  wrist_turned = has_turned(posture, now.y);
}

bool GestureSignals::has_turned(const ArmPosture& posture, float y) const {
  const Vector3 start = posture.gravity;
  if (!posture.is_valid() || posture.kind == ArmPosture::kUnknown) return false;
  if (magnitude_variance >= 0.1f || long_variance.x >= 0.025f || recent.x <= -0.35f || recent.x >= 0.5f)
    return false;
  if (abs_x >= 0.275f && std::fabs(recent.x - start.x) >= 0.2f) return false;
  if ((recent.z + gravity.newest().z) / 2 >= -0.8f) return false;

  const float rise = pitch - posture.pitch;
  const bool is_slow = std::fabs(rate.y) <= 1;
  const float ahead = is_slow ? 0 : 0.05f * rate.y;
  if (can_hide_wrist_turn(posture))
    return (rise > 50 && recent.y < 0.275f) || (rise > 100 && recent.y <= (is_slow ? 0.55f : 0.5f)) ||
           (rise > 60 && (y <= 0.4f - ahead || recent.y <= (is_slow ? 0.5f : 0.45f)));
  return posture.kind == ArmPosture::kNotTilted && start.z > -0.35f && rise > 50 && abs_x < 0.35f &&
         (y <= 0.25f - ahead || recent.y <= 0.25f);
}
