// Counts steps, once in an epoch of 128 samples at 50 Hz, or of 64 samples in workouts with many breaks.
#pragma once
#include "hub/motion/activity/band_energy.h"
#include "hub/motion/steps/counter.h"
#include "hub/motion/steps/false_steps.h"
#include "hub/motion/steps/quiet.h"
#include "hub/motion/steps/stride.h"

// Steps since the last call of consume_totals(), and the totals of all steps.
struct StepTotals {
  u32 steps = 0;      // overall total
  float seconds = 0;  // overall duration of stepping

  u32 new_steps = 0;
  float new_seconds = 0, new_distance = 0;  // distance in metres
  s32 stride_sum = 0;                       // in centimetres
  // In microseconds: start of the new steps, and start of the previous steps (0: there were none).
  u64 first_step = 0, previous_start = 0;
  u8 stride_average = 0;  // in centimetres
  u8 epochs = 0;
  EnergyClass energy_class = kNoVibration;
  u8 false_step_flags = 0, withdrawn = 0;
};

class QVRStepDetector {
 public:
  QVRStepDetector(const QVRMotionFrontEnd& front_end, const QVRSpectralPeakFinder& peaks)
      : front_end_(front_end),
        cadence_(peaks, profile_),
        counter_(front_end, profile_, cadence_),
        energy_meter_(front_end),
        false_steps_(front_end),
        quiet_(front_end) {}
  void attach(SpectrumConsumers& consumers);

  // Must be called when the epoch's spectra are available. `sample_period` is the measured period of the samples at
  // about 50 Hz, in microseconds.
  void processEpoch(u64 sample_period);

  void setWorkoutType(u8 type);
  void set_alternate_profile(u32 setting);
  void set_continuous_steps_assumed(bool on) { profile_.forceStepping = on; }
  void set_user_height(float centimetres) { profile_.userHeight = centimetres; }

  const StepProfile& profile() const { return profile_; }
  s32 epochLength() const { return profile_.epochLength(); }
  s32 totalSteps() const { return counter_.totalSteps(); }
  u8 workout_break_state() const { return quiet_.state(); }
  const StepCadence& cadence() const { return cadence_; }
  const StepTotals& totals() const { return totals_; }
  StepTotals consume_totals();
  QVRFalseStepFilter& false_step_filter() { return false_steps_; }

 private:
  void configure();
  void setEpochLength();
  void reset();
  EnergyClass classify_energy();
  void measure_stride(u32 first, u32 samples);
  void add_epoch_to_totals();
  void update_workout_break_state(u32 steps);

  const QVRMotionFrontEnd& front_end_;
  StepProfile profile_;
  StepCadence cadence_;
  StepCounter counter_;
  QVRBandEnergyMeter energy_meter_;
  QVRStrideContext stride_context_;
  StrideLength stride_;
  QVRFalseStepFilter false_steps_;
  QuietWindows quiet_;
  EnergyClass energy_class_ = kNoVibration, raw_energy_class_ = kNoVibration;
  u32 steps_this_epoch_ = 0;
  float epoch_distance_ = 0;
  StepTotals totals_;
};
