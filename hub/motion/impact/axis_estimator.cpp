#include "hub/motion/impact/axis_estimator.h"

#include <algorithm>

#include "hub/motion/maths/eigen.h"

namespace {
constexpr u32 kSamplesPerEstimate = 10;

float horizontal_magnitude_squared(Vector3 v) { return v.x * v.x + v.y * v.y; }

template <u32 n>
void copy_to_array(const float (&from)[n], float (&to)[n]) {
  std::ranges::copy(from, to);
}
void copy_to_array(Vector3 v, float (&to)[3]) {
  to[0] = v.x;
  to[1] = v.y;
  to[2] = v.z;
}
}  // namespace

void TesselAxisEstimator::start() {
  constexpr float kTimeConstant = 0.31830987f, kInterval = 0.005f;
  for (auto* const filter :
       {&device_acceleration_, &reference_acceleration_, &rotation_rate_, &angular_acceleration_, &down_})
    filter->configure(kTimeConstant, kInterval);
}

// Adds the outer product of `direction` with itself to a sum, whose first eigenvector is the main direction. Every six
// seconds, the weight of older directions decreases.
void TesselAxisEstimator::Estimate::add(Vector3 direction, u64 now) {
  constexpr u64 kDecayInterval = 6'000'000;
  constexpr float kDecay = 0.9994f;
  const QVRMatrix3 outer = mat3Outer(direction, direction);
  if (!count) {
    matrix = outer;
    time = now;
  } else {
    if (now - time >= kDecayInterval) {
      time = now;
      matrix = kDecay * matrix;
    }
    matrix = matrix + outer;
  }
  ++count;
}

void TesselAxisEstimator::Estimate::reset() {
  const u64 since = time;
  *this = {};
  time = since;
}

std::optional<TesselAxisRecord> TesselAxisEstimator::add(const DeviceMotionSample& motion) {
  if (std::isnan(motion.user_acceleration.x)) return {};
  const Vector3 rate = kDegreesPerRadian * motion.rotation_rate;
  if (last_time_) filter(motion, rate, static_cast<float>(motion.time - last_time_) * 1e-6f);
  last_time_ = motion.time;
  last_rate_ = rate;
  if (samples_ < kSamplesPerEstimate) return {};
  samples_ = 0;
  step(motion.time);
  return make_record(motion.time);
}

void TesselAxisEstimator::filter(const DeviceMotionSample& motion, Vector3 rate, float seconds) {
  const QVRMatrix3 to_reference = quatToMatrix(motion.attitude, -1);
  device_acceleration_.update(motion.user_acceleration);
  reference_acceleration_.update(to_reference * motion.user_acceleration);
  rotation_rate_.update(to_reference * rate);
  angular_acceleration_.update(to_reference * ((rate - last_rate_) / seconds));
  down_.update(quatDownAxis(motion.attitude));
  ++samples_;
}

void TesselAxisEstimator::step(u64 time) {
  if (yaw_.is_full()) update_estimates(time);
  yaw_.push(rotation_rate_.state().z);
  store_movement();
}

void TesselAxisEstimator::update_estimates(u64 time) {
  constexpr float kFarOff = 0.01f, kUnsteady = 300, kMinTurning = 0.0004f;
  constexpr u32 kSteady = 20;
  const Movement& oldest = movements_.at(0);
  const float deviation = std::fabs(dot(principal_, oldest.down)) - 1;
  float squared = deviation * deviation;
  if (squared > kFarOff || yaw_.variance() > kUnsteady || oldest.is_vigorous) {
    reset();
    squared = 0;
  }
  const bool is_steady = steady_run_ >= kSteady;
  if (is_steady && yaw_.variance() >= kMinTurning) estimate_turn_axis(oldest.down, time, squared);
  if (is_steady && oldest.moves) estimate_acceleration_axis(oldest.acceleration, time);
  if (dot(turns_.axis, pushes_.axis) < 0) turns_.axis = -turns_.axis;
  combine_estimates();
}

void TesselAxisEstimator::estimate_turn_axis(Vector3 down, u64 time, float deviation) {
  constexpr float kSame = 1e-6f;
  constexpr u32 kMany = 600;
  if (turns_.count && deviation < kSame)
    ++turns_.count;  // the direction has not changed, so `turns_.matrix` would stay the same
  else
    turns_.add(down, time);
  const EigenDecomposition3 found = eigenSym3(turns_.matrix);
  principal_ = found.vectors[0];
  if (turns_.count >= 2) turns_.axis = found.vectors[1];
  const bool has_turned = found.values[1] > 0;
  turns_.uncertainty = has_turned && turns_.count >= kMany ? found.values[2] / found.values[1] : 1;
}

void TesselAxisEstimator::estimate_acceleration_axis(Vector3 acceleration, u64 time) {
  constexpr u32 kMany = 99;
  pushes_.add(acceleration, time);
  const EigenDecomposition3 found = eigenSym3(pushes_.matrix);
  pushes_.axis = found.vectors[0];
  pushes_.uncertainty = pushes_.count > kMany ? found.values[1] / found.values[0] : 1;
}

void TesselAxisEstimator::combine_estimates() {
  const float a = turns_.uncertainty, b = pushes_.uncertainty;
  combined_ = {};
  combined_uncertainty_ = 1;
  if (a != 1 && b != 1) {
    combined_ = (a * pushes_.axis + b * turns_.axis) / (a + b);
    combined_uncertainty_ = 2 * a * b / (a + b);
  } else if (a != 1 || b != 1) {
    combined_ = a != 1 ? turns_.axis : pushes_.axis;
    combined_uncertainty_ = a != 1 ? a : b;
  }
}

void TesselAxisEstimator::reset() {
  turns_.reset();
  pushes_.reset();
  principal_ = combined_ = {};
  combined_uncertainty_ = 1;
}

void TesselAxisEstimator::store_movement() {
  const Vector3 pushed = reference_acceleration_.state(), turned = rotation_rate_.state();
  const float yaw = turned.z, turning = angular_acceleration_.state().z;
  const bool is_vigorous = yaw * yaw >= 3600 || horizontal_magnitude_squared(turned) >= 625 ||
                           pushed.z * pushed.z >= 0.0625f || horizontal_magnitude_squared(pushed) >= 1.44f;
  movements_.push({down_.state(), device_acceleration_.state(), horizontal_magnitude_squared(pushed) >= 0.01f,
                   is_vigorous});
  steady_run_ = yaw * yaw <= 1 && turning * turning <= 100 ? steady_run_ + 1 : 0;
}

TesselAxisRecord TesselAxisEstimator::make_record(u64 time) const {
  TesselAxisRecord record{.time = time,
                          .combined_weight = combined_uncertainty_,
                          .weight_b = pushes_.uncertainty,
                          .count_b = pushes_.count,
                          .weight_a = turns_.uncertainty,
                          .count_a = turns_.count,
                          .last_time = last_time_,
                          .time_b = pushes_.time,
                          .time_a = turns_.time};
  copy_to_array(combined_, record.combined);
  copy_to_array(pushes_.axis, record.axis_b);
  copy_to_array(turns_.axis, record.axis_a);
  copy_to_array(turns_.matrix.at, record.matrix_a);
  copy_to_array(pushes_.matrix.at, record.matrix_b);
  return record;
}
