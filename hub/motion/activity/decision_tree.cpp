#include "hub/motion/activity/decision_tree.h"

namespace {
using Features = decltype(ActivityFeatures::tree);

ActivityTreeResult classify_strong_movement(const Features& f) {
  if (f.dominant_bin > 3.5f) return {kExercise, 0.976808f};
  if (f.peak > 2.76531f) return {kExercise, 0.970375f};
  if (f.entropy > 4.37285f) return {kExercise, 0.772416f};
  return {kMoving, 0.625270f};
}

ActivityTreeResult classify_irregular_movement(const Features& f) {
  if (!(f.dominant_bin > 2.5f)) return {kMoving, 0.726189f};
  if (f.peak > 0.301566f) {
    if (f.entropy > 4.43862f) return {kExercise, 0.948110f};
    return f.dominant_bin > 39.5f ? ActivityTreeResult{kMoving, 0.814326f}
                                  : ActivityTreeResult{kExercise, 0.816373f};
  }
  return f.dominant_bin > 34.5f ? ActivityTreeResult{kMoving, 0.863912f}
                                : ActivityTreeResult{kExercise, 0.644766f};
}

ActivityTreeResult classify_regular_movement(const Features& f) {
  if (f.dominant_bin > 37.5f) return {kMoving, 0.989423f};
  if (!(f.dominant_bin > 5.5f)) return {kMoving, 0.871459f};
  return f.entropy > 4.03097f ? ActivityTreeResult{kExercise, 0.610757f}
                              : ActivityTreeResult{kMoving, 0.723907f};
}

ActivityTreeResult classify_without_dominant_bin(const Features& f) {
  if (f.high_band > 5.16137f) {
    if (f.high_band > 8.61992f) return {kExercise, 0.612662f};
    return f.entropy > 3.96445f ? ActivityTreeResult{kMoving, 0.685734f}
                                : ActivityTreeResult{kExercise, 0.579566f};
  }
  if (f.high_band > 1.48725f) return {kMoving, f.entropy > 3.81615f ? 0.815115f : 0.569692f};
  return {kMoving, 0.930269f};
}
}  // namespace

ActivityTreeResult evaluate_activity_tree(const Features& f) {
  if (f.deviation < 0.01) return {kStill, 1};
  if (!(f.dominant_bin > 1.5f)) return classify_without_dominant_bin(f);
  if (f.peak > 0.836402f) return classify_strong_movement(f);
  return f.entropy > 4.24433f ? classify_irregular_movement(f) : classify_regular_movement(f);
}
