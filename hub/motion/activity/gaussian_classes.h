// Finds which of five activities fits the features of a movement best. The previous activity is taken into account.
#pragma once
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"
#include "hub/motion/activity/trained.h"

class GaussianClasses {
 public:
  static constexpr u32 kClassCount = TrainedActivityModel::kClassCount;
  using GaussianFeatures = std::array<float, TrainedActivityModel::kFeatureCount>;

  struct Result {
    ActivityCode code;
    float posterior;
  };
  Result classify(const GaussianFeatures& features, u64 now);

  static constexpr GaussianFeatures kMeans[kClassCount] = {
      {0.03083f, 0.59741f, 4.21214f, 186.240f, 62.0534f, 21.8620f},
      {0.33192f, 3.13507f, 3.90861f, 357.774f, 28.3775f, 9.76947f},
      {1.56841f, 14.4818f, 3.73923f, 976.792f, 28.0732f, 13.4927f},
      {0.11735f, 1.15246f, 4.49560f, 164.971f, 95.7982f, 41.2441f},
      {0.22282f, 5.05208f, 4.03169f, 218.727f, 34.7999f, 8.62286f},
  };
  static constexpr ActivityCode kActivityCodes[kClassCount] = {kLightMovement, kWalking, kRunning, kCycling,
                                                               kExercise};
  static constexpr float kNormalisers[kClassCount] = {0.0004597f, 0.00004891040f, 0.0000124229f,
                                                      0.0000808331f, 0.0000408703f};

 private:
  using Probabilities = std::array<float, kClassCount>;
  static constexpr float kUniformPrior = 0.2f;

  void decay_prior(u64 now);
  Probabilities posterior(const GaussianFeatures& features) const;

  Probabilities prior_ = {kUniformPrior, kUniformPrior, kUniformPrior, kUniformPrior, kUniformPrior};
  u64 last_time_ = 0;
};
