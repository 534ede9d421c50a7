// What is told about steps after each epoch, and the walked distance that reveals a workout.
#pragma once
#include "hub/motion/activity/records.h"
#include "hub/motion/activity/sessions.h"
#include "hub/motion/steps/detector.h"
#include "hub/motion/steps/pace_plateau.h"

// The length of a step grows with the cadence.
struct StrideModel {
  float strideBase = 0.7055f;       // metres, at the usual cadence
  float cadenceCentre = 1.833333f;  // that one, in Hz
  float strideScale = 1.7f;         // the wearer's height in metres
};

class StepAccounting {
 public:
  StepRecord accountSteps(QVRStepDetector& detector, u64 time);
  void clear();  // the distances

  StrideModel stride_model;
  const PaceHistory& pace() const { return pace_; }

 private:
  static constexpr u32 kEpochs = 4;  // whose distance is added up

  void add_distance(u32 steps, float seconds, bool is_walking);

  QVRPacePlateau plateau_;
  QVRRingBuffer<u8, kEpochs> steps_, walking_steps_;
  QVRRingBuffer<u16, kEpochs> times_, walking_times_;  // hundredths of a second
  u32 epochs_ = 0, distance_ = 0;                      // centimetres
  PaceHistory pace_;
};
