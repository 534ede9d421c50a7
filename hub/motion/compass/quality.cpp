/*
 * Turns a fitted sphere into a calibration and rates it. make_calibration first builds the matrix
 * that maps the sphere to the unit sphere, because the measurements after it apply that matrix to
 * the points. score then combines spread, variance and residual into a probability, so it needs a
 * fit that make_calibration has filled in.
 */
#include "hub/motion/compass/quality.h"

#include <algorithm>

#include "hub/motion/maths/statistics.h"

namespace {
constexpr float kFullTurn = 2 * kPi;

// Returns how far the device was turned about the axis of gravity, in turns, at most 1.
float measure_coverage(const CompassCalibration& fit, const CalibrationPoints& points) {
  // For a field of length 1, a level part of 0.342 means about 20 degrees from the vertical.
  // Closer to it, small errors would swing the level direction widely.
  constexpr float kOff = 0.3f, kMinLevel = 0.342f;
  Vector3 last;
  float sum = 0;
  for (u32 i = 0; i < points.count(); ++i) {
    const Vector3 field = calibrated_field(fit, points.at(i));
    const Vector3 level = field - dot(fit.gravity, field) * fit.gravity;
    const float size = vec3Norm(level);
    if (std::fabs(vec3Norm(field) - 1) > kOff || size <= kMinLevel) continue;
    const Vector3 direction = level / size;
    // A zero `last` means that no point was kept yet, as kept directions have length 1. If gravity
    // is unknown (zero), `level` is the whole field.
    if (last != Vector3()) sum += angle_between(last, direction);
    last = direction;
  }
  return std::min(sum / kFullTurn, 1.0f);
}

struct ValueRange {
  float lowest = 1e9f, highest = -1e9f;

  void add(float value) {
    lowest = std::min(lowest, value);
    highest = std::max(highest, value);
  }
  float size() const { return highest - lowest; }
};

// Returns approximately which fraction of the sphere the points span, from the ranges of their longitudes and
// latitudes. The sphere's axis is the direction of gravity.
float measure_spread(const CompassCalibration& fit, const CalibrationPoints& points) {
  const Vector3 axis = fit.gravity == Vector3() ? Vector3{0, 0, -1} : fit.gravity;
  // The helper vector must not be parallel to the axis, or the cross product would be zero and
  // could not be normalised.
  const Vector3 across =
      vec3Normalize(vec3Cross(axis, std::fabs(axis.x) < 0.7f ? Vector3{1, 0, 0} : Vector3{0, 1, 0}));
  const Vector3 third = vec3Cross(axis, across);
  ValueRange about, along;
  float last = 0;
  for (u32 i = 0; i < points.count(); ++i) {
    const Vector3 field = calibrated_field(fit, points.at(i));
    const float x = dot(field, across), y = dot(field, third), angle = std::atan2(y, x);
    // Adds the shortest step to the previous longitude, so that the jump of atan2 at half a turn
    // does not widen the range. From 3.1 to -3.1 the step is 0.08, not -6.2.
    if (i)
      last += std::remainder(angle - last, kFullTurn);
    else
      last = angle;
    about.add(last);
    along.add(std::atan2(dot(field, axis), std::sqrt(x * x + y * y)));
  }
  // One full turn with latitudes that span at least 1 radian gives 0.5. Longitudes accumulate over
  // several turns, so two such turns give 1.
  return about.size() * std::min(along.size(), 1.0f) / (2 * kFullTurn);
}
}  // namespace

float mean_deviation(const CompassCalibration& calibration, const CalibrationPoints& points, u32 newest) {
  const u32 count = std::min(newest, points.count());
  float sum = 0;
  // The newest points are at the end of the buffer.
  for (u32 i = points.count() - count; i < points.count(); ++i)
    sum += std::fabs(vec3Norm(calibrated_field(calibration, points.at(i))) - 1);
  return count ? sum / static_cast<float>(count) : 0;
}

CompassCalibration make_calibration(const Sphere& sphere, const CalibrationPoints& points, Vector3 gravity) {
  CompassCalibration fit = identity_calibration();
  // Together with the scale, this maps a point p to (p - centre) / radius. On one axis, with
  // centre 100 and radius 50, 150 becomes 3 - 2 = 1.
  const Vector3 shift = -sphere.centre / sphere.radius;
  for (u32 i = 0; i < 3; ++i) {
    fit.matrix[i][i] = 1 / sphere.radius;
    fit.matrix[3][i] = shift[i];
  }
  fit.source = kNewFit;
  fit.gravity = gravity;
  // The residual is in the unit of the points, while the deviation below is relative to the
  // radius. `points` must not be empty, since its count is the divisor.
  fit.residual = std::sqrt(sphere.squared_errors / static_cast<float>(points.count()));
  fit.deviation = mean_deviation(fit, points, points.count());
  fit.coverage = measure_coverage(fit, points);
  fit.spread = measure_spread(fit, points);
  RunningVariance lengths;
  for (u32 i = 0; i < points.count(); ++i)
    welfordUpdate(lengths, vec3Norm(calibrated_field(fit, points.at(i))));
  // Measures the scatter of the lengths around their own mean, whereas `deviation` compares them
  // with 1.
  fit.variance = lengths.m2 / static_cast<float>(lengths.n);
  return fit;
}

void score(CompassCalibration& fit, float reference) {
  constexpr float kFarOff = 0.2f;
  fit.reference_radius = reference;
  if (reference > 0) {
    fit.radius_error = std::min(std::fabs(earth_field_strength(fit) - reference) / reference, 1.0f);
    // The logistic function keeps the result between 0 and 1. Variance 0, spread 0.5 and residual
    // 0.5 give z = 2.62 and a probability of 0.93.
    const float z = 0.6325f - 6.7581f * fit.variance + 4.9363f * fit.spread - 0.9593f * fit.residual;
    fit.probability = 1 / (1 + std::exp(-z));
    if (fit.radius_error >= kFarOff) fit.probability *= 0.52f;
  } else {
    // The negative value marks the error as unknown. CalibrationHistory then demands a probability
    // of 0.8 instead of 0.52.
    fit.radius_error = -1;
    fit.probability = (fit.spread + 1 - std::min(fit.residual / 4, 1.0f)) / 2;
  }
  fit.confidence = fit.probability;
  // make_calibration sets kNewFit, so a caller must change the source before this call for the
  // rule below to apply.
  if (fit.source != kTurnedAboutOneAxis) return;
  const float error = std::min(fit.residual / 10, 1.0f);
  // Residual 2 and coverage 0.5 give (0.5 + 1 - 0.2) / 2 = 0.65. A residual above 5 gives 0.
  fit.confidence = error <= 0.5f && fit.coverage >= 0.15f ? (fit.coverage + 1 - error) / 2 : 0;
}
