// Derives activities, workouts and steps from the accelerometer's samples. These algorithms do not depend on the source
// of the samples or on the listeners.
#pragma once
#include "hub/motion/activity/classifier.h"
#include "hub/motion/activity/forearm.h"
#include "hub/motion/steps/accounting.h"

// Receives the results of the activity algorithms. The functions are called in the order of their declaration.
// on_result() and on_workout_break_state() are called after every batch of 32 samples.
class ActivityListener {
 public:
  // Called when a new epoch begins, with the result of the previous epoch.
  virtual void on_epoch(const ActivityResult&) {}
  virtual void on_acceleration_variances(Vector3) {}  // called after each classification
  // Called when the result has changed, and after each classification of an epoch.
  virtual void on_activity_changed(const ActivityResult&) {}
  virtual void on_workout_detected() {}  // a workout has probably begun, and the host should be notified
  virtual void on_result(const ActivityResult&) {}
  virtual void on_steps(const StepRecord&) {}  // called after each classification
  virtual void on_workout_break_state(u8) {}

 protected:
  ~ActivityListener() = default;
};

class QVRActivityAggregate {
 public:
  // The instance whose samples other modules may read, on the motion run loop only. Null if no module runs these
  // algorithms.
  static const QVRActivityAggregate* running;

  QVRActivityAggregate(ActivityListener& listener, SpectrumConsumers& consumers);

  void add(Vector3 acceleration, u64 time);  // must be called 100 times a second; in g and microseconds
  void add_magnetometer(Vector3 field) { extractor_.add_magnetometer(field); }
  void add_light(u16 lux);

  void set_orientation(Orientation orientation) { front_end_.setOrientation(orientation); }

  // These functions apply settings of the host.
  void override_workout(u32 workout);
  void set_alternate_profile(u8 setting);
  void simulate_activity(bool on, u32 code);
  void simulate_motion_sub_state(bool on, u8 kind);
  void clear_pace_history();

  bool classificationEnabled = true;

  s32 stepCount() const { return step_detector.totalSteps(); }
  u32 meanInterval() const { return mean_interval_; }  // in microseconds; 0: not measured yet
  const QVRMotionFrontEnd& front_end() const { return front_end_; }
  const MotionStateRecord& last_record() const { return result_.state; }

 private:
  // `kBatchSize` in samples at 100 Hz, `kSamplesPerEpoch` in samples at 50 Hz.
  static constexpr u32 kBatchSize = QVRMotionFrontEnd::kBatchSize, kSamplesPerEpoch = 128;

  void reset_user_state();
  void clear_workout_history();
  void select_peak_band();
  void measure_sample_interval(u64 time);
  void run();
  void classify();
  void count_steps();
  MotionStateRecord build_record() const;
  void notify_listener(bool is_classified);

  ActivityListener& listener_;
  SpectrumConsumers& consumers_;
  QVRMotionFrontEnd front_end_;
  QVRSpectralPeakFinder peaks_;
  QVRActivityFeatureExtractor extractor_{front_end_};
  ForearmMotion forearm_{front_end_, peaks_};

 public:
  QVRActivityClassifier classifier{front_end_, extractor_};
  QVRStepDetector step_detector{front_end_, peaks_};
  StepAccounting accounting;

 private:
  std::array<Vector3, kBatchSize> batch_;
  u32 batched_ = 0, samples50_ = 0;

  u64 last_sample_ = 0, interval_sum_ = 0;
  u32 interval_count_ = 0, mean_interval_ = 0;
  u64 sample_period50_ = 20'000;

  ActivityResult result_;  // the most recent result
  u32 light_sum_ = 0, light_count_ = 0;
  u16 light_average_ = 0xFFFF;
  bool is_workout_overridden_ = false;
  struct {
    bool is_on = false;
    MotionStateRecord record;
  } simulated_;
  struct {
    bool is_on = false;
    u8 kind = 0;
  } simulated_sub_state_;
};
