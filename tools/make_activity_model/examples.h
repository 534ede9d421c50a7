// Labelled movements, with the features that the image's code extracts from them.
#pragma once
#include <vector>

#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"
#include "soc/hub/wrist.h"

// A person who does one activity.
struct ActivityRecording {
  ActivityCode code;
  std::vector<soc::Wrist::MovementPhase> phases;
  u32 noise_seed;
};
// Returns all activities of each person. People differ in pace and strength.
std::vector<ActivityRecording> make_activity_recordings(u32 people, u32 seed);

struct Example {
  ActivityCode code;
  ActivityFeatures features;
};
std::vector<Example> make_examples(u32 seed);
