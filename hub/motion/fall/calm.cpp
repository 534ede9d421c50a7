/*
 * Collects rotation rates until the buffer is full, then averages the lengths of their low-passed
 * deviations from the mean and starts over with an empty buffer.
 */
#include "hub/motion/fall/calm.h"

constexpr float kLowPassB[] = {0.3913f, 0.7827f, 0.3913f}, kLowPassA[] = {1, 0.3695f, 0.1958f};
constinit const QVRIIRCoefficients CalmMeter::kLowPass = {kLowPassB, kLowPassA, 2};

std::optional<float> CalmMeter::add(Vector3 rate) {
  rates_.push(rate);
  if (!rates_.is_full()) return {};
  using Filter = QVRIIRFilter<2>;
  Filter filters[3] = {Filter(kLowPass), Filter(kLowPass), Filter(kLowPass)};
  // Without subtracting the mean, a steady turn or a constant sensor offset would count as
  // movement.
  const Vector3 mean = rates_.mean();
  float sum = 0;
  for (u32 i = 0; i < rates_.count(); ++i) {
    Vector3 turning = rates_.at(i) - mean;
    for (u32 axis = 0; axis < 3; ++axis) turning[axis] = filters[axis].filter(turning[axis]);
    sum += vec3Norm(turning);
  }
  const float average = sum / static_cast<float>(rates_.count());
  rates_.clear();
  return average;
}
