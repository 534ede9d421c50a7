#include "hub/motion/activity/cycling.h"

#include "hub/motion/activity/trained.h"

CyclingDetector::Result CyclingDetector::add(const ActivityFeatures& f) {
  const auto& band = f.band;
  const float probability = static_cast<float>(kTrainedActivityModel.cycling.probability(cycling_inputs(f)));

  tilts_.push(f.tilt_features[0]);
  probabilities_.push(probability);
  energy_.push(band[f.kBandAxisEnergy]);
  along_to_vertical_.push(band[f.kAlongForearmToVerticalRatio]);
  along_to_across_.push(band[f.kAlongToAcrossForearmRatio]);
  across_.push(band[f.kMovementAcrossForearm]);
  along_.push(band[f.kMovementAlongForearm]);
  return {probability, probability_from_history(),
          band[f.kPedallingEnergy] < 76.8 && band[f.kLowBandEnergy] < 75 && band[f.kHighBandEnergy] > 0.01};
}

float CyclingDetector::probability_from_history() const {
  if (!tilts_.is_full()) return 0;
  const float tilt = QVR_ring_median_last8(tilts_);
  QVRRingBuffer<float, kHistoryEpochCount> deviations;
  for (u32 i = 0; i < kHistoryEpochCount; ++i) deviations.push(std::fabs(tilts_.at(i) - tilt));

  const struct {
    float weight, value;
  } terms[] = {{3.444397f, tilt},
               {1.541966f, std::log(QVR_ring_median(deviations))},
               {0.461534f, across_.mean()},
               {-5.405262f, QVR_ring_median_last8(probabilities_)},
               {3.161505f, along_to_across_.mean()},
               {-1.618004f, along_to_vertical_.mean()},
               {0.019806f, energy_.mean()},
               {-1.269350f, along_.mean()}};
  float z = 7.365837f;
  for (const auto [weight, value] : terms) z += weight * value;
  return 1 - 1 / (1 + std::exp(-z));
}
