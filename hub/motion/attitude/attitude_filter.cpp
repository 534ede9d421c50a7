#include "hub/motion/attitude/attitude_filter.h"

#include "hub/motion/attitude/two_vectors.h"
#include "hub/motion/core/log.h"

namespace {
constexpr Vector3 kDownAxis{0, 0, -1};

constexpr float square(float x) { return x * x; }
}  // namespace

void QVRAttitudeFilter::reset() {
  attitude_ = quatIdentity();
  covariance_ = kUnknownAttitude;
  is_initialized_ = average_restarts_ = false;
  average_gravity_ = {};
  average_count_ = 1;
}

Vector3 QVRAttitudeFilter::userAcceleration() const {
  return inputs_.accelRing.count() ? inputs_.accelRing.newest() - quatDownAxis(attitude_) : Vector3{};
}

float QVRAttitudeFilter::uncertainty() const {
  float trace = 0;
  for (u32 k = 0; k < 3; ++k) {
    float weight = 1;
    for (u32 i = 0; i < k; ++i) weight += square(covariance_.u(i, k));
    trace += weight * covariance_.diagonal[k];
  }
  return std::sqrt(trace);
}

float QVRAttitudeFilter::seconds_since_update(u64 time) const {  // returns the elapsed time in seconds
  if (!isReady() || time <= inputs_.lastGyroTime) return 0;
  return static_cast<float>(static_cast<double>(time - inputs_.lastGyroTime) * 1e-6);
}

// Determines the attitude again if samples were missing before `time`. Until it is known, the previous attitude remains
// the best estimate for clients that need one at any time.
bool QVRAttitudeFilter::restart_after_gap(u64 time) {
  if (time <= inputs_.lastGyroTime + kMaxInertialSampleGap) return false;
  const QVRQuaternion previous = attitude_;
  reset();
  attitude_ = previous;
  return true;
}

void QVRAttitudeFilter::predict(Vector3 gyro, u64 time) {
  const float dt = seconds_since_update(time);
  if (dt <= 0) return;
  if (restart_after_gap(time)) return;
  const Vector3 w = gyro - inputs_.bias;
  Vector3 noise;
  for (u32 i = 0; i < 3; ++i) {
    noise[i] = dt * 1.0966228e-8f + dt * dt * inputs_.biasVariance[i] + square(dt * w[i] * 0.00033f) +
               square(dt * 0.0017f) * (dot(w, w) - w[i] * w[i]);
    if (std::fabs(w[i]) > kMaxRotationRate) noise[i] += square(dt * 17.453293f);
  }
  apply_rotation(dt * (0.5f * (inputs_.previousGyro + gyro) - inputs_.bias), noise);
  if (maxAbsComponent(gyro) > kMaxRotationRate) average_count_ = 1;
}

void QVRAttitudeFilter::predictQuiescent(Quiescence state, u64 time) {
  constexpr float kNoise = 5e-9f;
  if (seconds_since_update(time) <= 0) return;
  if (state == Quiescence::in_motion) {
    QVR_LOG("invalid quiescentState kInMotion, ignoring quiescent");
    return;
  }
  if (restart_after_gap(time)) return;
  apply_rotation({}, {kNoise, kNoise, kNoise});
}

void QVRAttitudeFilter::apply_rotation(Vector3 rotation, Vector3 noise) {
  const QVRQuaternion turn = quatFromRotationVector(rotation);
  const QVRMatrix3 transition = quatToMatrix(turn, 1);
  average_gravity_ = transition * average_gravity_;
  udTimeUpdate(covariance_, transition, noise);
  attitude_ = quatCompose(turn, attitude_);
}

bool QVRAttitudeFilter::updateGravity() {
  if (!is_initialized_) {
    initialize();
    return false;
  }
  Gravity gravity;
  if (!measure_gravity(gravity)) return false;

  const Vector3 predicted = quatDownAxis(attitude_);
  const Vector3 variance{gravity.variance, gravity.variance, gravity.variance};
  const Vector3 correction =
      udVectorUpdate(covariance_, mat3Skew(predicted), variance, gravity.direction - predicted);
  // Gravity contains no information about the heading.
  rotate_attitude(correction - dot(predicted, correction) * predicted);
  return true;
}

bool QVRAttitudeFilter::measure_gravity(Gravity& gravity) {
  constexpr float kMinWeight = 0.001f, kVarianceWhileOff = 0.1f;
  constexpr u32 kMiddle = 7;
  const bool is_off = inputs_.gyroOffMode != Quiescence::in_motion;
  if (average_restarts_ && !is_off) average_count_ = 100;
  average_restarts_ = is_off;
  const float weight = std::fmax(1 / static_cast<float>(average_count_), kMinWeight);
  if (inputs_.alignedAccelValid) {
    average_gravity_ = (1 - weight) * average_gravity_ + weight * inputs_.alignedAccel;
    ++average_count_;
  }

  float deviation;
  if (is_static(deviation) || is_off) {
    const Vector3 measured = inputs_.accelRing.at(kMiddle);
    if (vec3Norm(measured) == 0) return false;  // free fall
    gravity = {vec3Normalize(measured), is_off ? kVarianceWhileOff : square(deviation)};
    return true;
  }
  const float norm = vec3Norm(average_gravity_);
  if (!inputs_.alignedAccelValid || average_count_ < 101 || norm == 0) return false;
  float angle = std::acos(1 / (1 + std::fabs(norm - 1)));
  if (norm < 1) angle = std::fmax(angle, (1 - norm) * 180 * kRadiansPerDegree);
  gravity = {vec3Normalize(average_gravity_), std::fmax(weight / kMinWeight * 0.00030461742f, square(angle))};
  return true;
}

bool QVRAttitudeFilter::is_static(float& deviation) const {
  constexpr ClampedLinearMap kNoise{0.00893f, 0.10373f, 1.0533f, -0.0016f}, kLength{0.02f, 0.12f, 1, 0.01f},
      kSpeed{0.01049f, 0.0225f, 0.1375f, -0.0135f};
  constexpr float kSpeedVariance = 0.09f;
  const bool is_off = inputs_.gyroOffMode != Quiescence::in_motion;
  if (!inputs_.accelRing.is_full() || !(is_off || inputs_.rateWindow.is_full())) return false;

  float speed = 0, speed_variance = 0;
  if (!is_off) {
    const auto& speeds = inputs_.rateWindow;
    const u32 n = inputs_.numSamplesForPartialGyroStats, first = speeds.count() - n;
    speed = speeds.meanRange(first, n);
    speed_variance = speeds.meanSquaredDeviation(first, n, speed);
  }
  const float a = clampMap(kNoise, std::sqrt(maxAbsComponent(inputs_.accelRing.variance())));
  const float b = clampMap(kLength, std::fabs(vec3Norm(inputs_.accelRing.mean()) - 1));
  const float c = clampMap(kSpeed, speed);
  deviation = std::fmax(std::fmax(a, b), c);
  return a < kNoise.hi && b < kLength.hi && c < kSpeed.hi && speed_variance < kSpeedVariance;
}

Vector3 QVRAttitudeFilter::initial_gravity() const {
  return uses_average_gravity() ? inputs_.gravityLowPass.state() : inputs_.accelRing.mean();
}

void QVRAttitudeFilter::initialize() {
  constexpr float kSteep = 0.70710677f;  // sine of 45 degrees
  if (!inputs_.accelRing.is_full()) return;
  const Vector3 down = vec3Normalize(initial_gravity());
  const Vector3 north = std::fabs(down.x) > kSteep ? vec3Cross(down, kDownAxis) : Vector3{1, 0, 0};
  is_initialized_ = initializeState(north, north, 0.04f);
  QVR_LOG("initialized down,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f, withAvgGrav, %d", is_initialized_, attitude_.x,
          attitude_.y, attitude_.z, attitude_.w, uses_average_gravity());
}

bool QVRAttitudeFilter::initializeState(Vector3 north_body, Vector3 north_reference, float north_variance) {
  const Vector3 gravity = is_initialized_ ? quatDownAxis(attitude_) : initial_gravity();
  const float norm = vec3Norm(gravity), off = std::fabs(norm - 1);
  if (off > 1) {
    QVR_LOG("initializeState MaxInitialDiffUnity failed,magnitude,%f", norm);
    return false;
  }
  TwoVectorAttitude solution;
  if (!find_attitude_from_two_vectors({north_body, north_reference, 1 / std::fmax(north_variance, 0.04f)},
                                      {gravity, kDownAxis, 1 / std::fmax(square(off / norm), 0.0109f)},
                                      solution)) {
    QVR_LOG("initializeState northAndGravity failed");
    return false;
  }
  attitude_ = solution.attitude;
  if (!udFactorize(solution.covariance.at, covariance_)) {
    QVR_LOG("invalid initial covariance !(P > 0), using default");
    covariance_ = kUnknownAttitude;
  }
  return true;
}
