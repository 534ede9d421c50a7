// Detects cycling: the wearer hardly moves the arms, but the road makes them vibrate.
#pragma once
#include "hub/motion/activity/features.h"
#include "hub/motion/maths/sample_window.h"

using CyclingInputs = std::array<float, 15>;
constexpr CyclingInputs cycling_inputs(const ActivityFeatures& f) {
  return {f.magnetic.dominant_bin,
          f.magnetic.peak,
          f.magnetic.energy,
          f.band[f.kPedallingEnergy],
          f.band[f.kHighBandEnergy],
          f.tilt_features[3],
          f.band[f.kForearmEnergy],
          f.band[f.kBandMedianCrossings],
          f.band[f.kVerticalPercentile90],
          f.band[f.kBandVerticalPeakBin],
          f.band[f.kAlongForearmToVerticalRatio],
          f.band[f.kAlongToAcrossForearmRatio],
          f.band[f.kVerticalMovement],
          f.band[f.kMovementAcrossForearm],
          f.band[f.kMovementAlongForearm]};
}

class CyclingDetector {
 public:
  struct Result {
    // The probabilities of cycling: `epoch_probability` from this epoch alone, `probability_from_history` from the last
    // eight epochs.
    float epoch_probability, probability_from_history;
    bool is_possible;

    bool is_cycling() const {
      return is_possible && probability_from_history > 0.5f && epoch_probability > 0.5f;
    }
  };
  Result add(const ActivityFeatures& features);

 private:
  static constexpr u32 kHistoryEpochCount = 8;

  float probability_from_history() const;

  QVRRingBuffer<float, kHistoryEpochCount> tilts_, probabilities_;
  QVRSampleWindow<kHistoryEpochCount> energy_, along_to_vertical_, along_to_across_, across_, along_;
};
