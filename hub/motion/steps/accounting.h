// Creates the step record of each epoch. Also measures the distance that the wearer has walked, from which workouts are
// detected.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/activity/sessions.h"
#include "hub/motion/steps/detector.h"
#include "hub/motion/steps/pace_plateau.h"

// A model of the step length, which increases with the cadence.
struct StrideModel {
  float strideBase = 0.7055f;       // step length in metres, at the usual cadence
  float cadenceCentre = 1.833333f;  // the usual cadence in Hz
  float strideScale = 1.7f;         // the wearer's height in metres
};

class StepAccounting {
 public:
  StepRecord accountSteps(QVRStepDetector& detector, u64 time);
  void clear();  // discards the stored steps and distances

  StrideModel stride_model;
  const PaceHistory& pace_history() const { return pace_; }

 private:
  static constexpr u32 kDistanceEpochCount = 4;  // number of epochs for which the distance is summed up

  void add_distance_of_steps(u32 steps, float seconds, bool is_walking);

  QVRPacePlateau plateau_;
  QVRRingBuffer<u8, kDistanceEpochCount> steps_, walking_steps_;
  QVRRingBuffer<u16, kDistanceEpochCount> times_, walking_times_;  // in hundredths of a second
  u32 epochs_ = 0, distance_ = 0;                                  // distance in centimetres
  PaceHistory pace_;
};
