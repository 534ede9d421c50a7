// Learns the wearer's usual walking pace and its cadence.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

class QVRPacePlateau {
 public:
  // Adds the totals of one epoch (see StepProfile::epochLength()); the distance is in metres.
  void update(float steps, float seconds, float distance);
  void reset();

  enum State : u32 { kIdle, kLearning, kCalibrated };
  State state() const { return state_; }
  float calibratedPace() const { return calibrated_pace_; }        // in seconds for a metre; 0: unknown
  float calibratedCadence() const { return calibrated_cadence_; }  // in steps a second

 private:
  struct Epoch {
    float seconds, steps, distance, pace;
  };
  template <u32 kCapacity>
  using Epochs = QVRRingBuffer<Epoch, kCapacity>;

  float tolerance() const;
  enum Decision { kWait, kCommit, kRestart };
  // Decides whether the epochs in `candidates_` have a constant pace. `mean` and `deviation` describe the paces of all
  // these epochs except the newest one.
  Decision evaluate_candidates(float mean, float deviation);
  Decision evaluate_trend();
  Decision count_inconsistent_epoch();
  bool is_monotonic(float x, float y, float z) const;
  void commit();

  State state_ = kIdle;
  s32 low_countdown_ = 0;
  float calibrated_pace_ = 0, calibrated_cadence_ = 0;
  u32 consistent_epochs_ = 0, low_epochs_ = 0;
  Epochs<20> plateau_;
  Epochs<4> candidates_;
};
