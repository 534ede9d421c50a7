// Detects cycling: the wearer hardly moves the arms, but the road makes them vibrate.
#pragma once
#include "hub/motion/activity/features.h"
#include "hub/motion/maths/sample_window.h"

using CyclingInputs = std::array<float, 15>;
constexpr CyclingInputs cycling_inputs(const ActivityFeatures& f) {
  return {f.magnetic.dominant_bin,
          f.magnetic.peak,
          f.magnetic.energy,
          f.band[f.kPedalling],
          f.band[f.kHighEnergy],
          f.tilt[3],
          f.band[f.kForearm],
          f.band[f.kBandCrossings],
          f.band[f.kVertical90],
          f.band[f.kBandVerticalBin],
          f.band[f.kAlongToVertical],
          f.band[f.kAlongToAcross],
          f.band[f.kVertical],
          f.band[f.kAcross],
          f.band[f.kAlong]};
}

class CyclingDetector {
 public:
  struct Result {
    // The probabilities of cycling: `trees` from this epoch alone, `logistic` from the last eight epochs.
    float trees, logistic;
    bool is_possible;

    bool is_cycling() const { return is_possible && logistic > 0.5f && trees > 0.5f; }
  };
  Result add(const ActivityFeatures& features);

 private:
  static constexpr u32 kEpochs = 8;

  float logistic() const;

  QVRRingBuffer<float, kEpochs> tilts_, probabilities_;
  QVRSampleWindow<kEpochs> energy_, along_to_vertical_, along_to_across_, across_, along_;
};
