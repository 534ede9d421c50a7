#include "hub/motion/fall/rotation_variation.h"

constexpr float kLowPassNumerator[] = {0.3913f, 0.7827f, 0.3913f},
                kLowPassDenominator[] = {1, 0.3695f, 0.1958f};
constinit const QVRIIRCoefficients RotationVariationMeter::kLowPassFilter = {kLowPassNumerator,
                                                                             kLowPassDenominator, 2};

std::optional<float> RotationVariationMeter::add(Vector3 rate) {
  rates_.push(rate);
  if (!rates_.is_full()) return {};
  QVRIIRFilter3<2> low_pass(kLowPassFilter);
  const Vector3 mean = rates_.mean();
  float sum = 0;
  for (u32 i = 0; i < rates_.count(); ++i) sum += vec3Norm(low_pass.filter(rates_.at(i) - mean));
  const float average = sum / static_cast<float>(rates_.count());
  rates_.clear();
  return average;
}
