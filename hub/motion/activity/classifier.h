// Classifies the wearer's activity once an epoch, that is, every 2.56 seconds.
#pragma once
#include "hub/motion/activity/cycling.h"
#include "hub/motion/activity/gaussian_classes.h"
#include "hub/motion/activity/sessions.h"
#include "hub/motion/activity/smoothing.h"
#include "hub/motion/activity/sub_state.h"

class QVRActivityClassifier {
 public:
  QVRActivityClassifier(const QVRMotionFrontEnd& front_end, QVRActivityFeatureExtractor& extractor)
      : front_end_(front_end), extractor_(extractor) {}

  void classify(float stepCount, const PaceHistory& pace, u64 now);
  ActivityCode reportedCode() const { return smoothing_.reportedCode(); }
  void smoothEvent(ActivitySmoothing::Event event) { smoothing_.smoothEvent(event); }

  // `speed` is measured by satellite positioning, in metres a second. The caller must have subtracted its uncertainty.
  void add_speed(float speed, u64 now);

  // These functions return the results of the most recent epoch.
  u64 classifyTime() const { return classify_time_; }  // 0: no epoch was classified yet
  u32 classCode() const { return class_code_; }        // the decision before any smoothing
  float treeConfidence() const { return tree_confidence_; }
  float groupPosterior() const { return group_posterior_; }
  float stepDelta() const { return step_delta_; }
  MotionSubState sub_state() const { return sub_state_; }
  const ActivityFeatures& features() const { return features_; }
  const CyclingDetector::Result& cycling_result() const { return cycling_result_; }

  ActivitySessions sessions;
  RotationStatistics turning;

 private:
  void classify_epoch();
  bool is_travelling_fast();

  const QVRMotionFrontEnd& front_end_;
  QVRActivityFeatureExtractor& extractor_;
  GaussianClasses classes_;
  CyclingDetector cycling_;
  ActivitySmoothing smoothing_;
  QVRSampleWindow<4> speeds_;
  u64 speed_time_ = 0;

  u64 classify_time_ = 0;
  float step_count_ = 0, step_delta_ = 0;
  ActivityFeatures features_{};
  CyclingDetector::Result cycling_result_{};
  u32 class_code_ = 0;
  float tree_confidence_ = 0, group_posterior_ = 0;
  MotionSubState sub_state_;
};
