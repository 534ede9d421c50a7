#include "hub/motion/activity/classifier.h"

#include "hub/motion/activity/decision_tree.h"

void QVRActivityClassifier::classify(float stepCount, const PaceHistory& pace, u64 now) {
  constexpr float kWalkingPosture = -27.1385f;
  step_delta_ = stepCount - step_count_;
  step_count_ = stepCount;
  classify_time_ = front_end_.time();
  classify_epoch();
  if (is_travelling_fast()) {
    smoothing_.smoothEvent(ActivitySmoothing::kFastTravelDetected);
    return;
  }

  smoothing_.smoothEvent(ActivitySmoothing::event_for_code(class_code_));
  const ActivityCode code = reportedCode();
  const bool has_posture = code == kWalking && front_end_.arm_tilt() * kDegreesPerRadian >= kWalkingPosture;
  sessions.add({classify_time_, code}, has_posture, pace, now);
  sub_state_ = classify_motion_sub_state(class_code_, extractor_.verticalStats(), turning);
  turning.reset();
}

void QVRActivityClassifier::classify_epoch() {
  features_ = extractor_.compute();
  const auto [code, confidence] = evaluate_activity_tree(features_.tree);
  const auto [likeliest, posterior] = classes_.classify(features_.gaussian_features, classify_time_);
  cycling_result_ = cycling_.add(features_);

  tree_confidence_ = confidence;
  group_posterior_ = posterior;
  class_code_ = code == kExercise ? likeliest : code;
  if (cycling_result_.is_cycling())
    class_code_ = kCycling;
  else if (class_code_ == kCycling)
    class_code_ = kMoving;
}

void QVRActivityClassifier::add_speed(float speed, u64 now) {
  speeds_.push(speed);
  speed_time_ = now;
}

bool QVRActivityClassifier::is_travelling_fast() {
  constexpr u64 kValid = 10'000'000;
  if (!speed_time_ || speed_time_ + kValid <= front_end_.time()) {
    speeds_.clear();
    return false;
  }
  return speeds_.count() &&
         (speeds_.at(speeds_.count() - 1) > 20 || (speeds_.is_full() && speeds_.mean() > 7));
}
