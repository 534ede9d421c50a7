// Calculates position and orientation of the wrist during each movement.
#pragma once
#include "soc/hub/wrist.h"

namespace soc {

constexpr double kGravity = 9.80665;

// Returns the pose at `time` seconds after the start of a phase that began in the pose `from`. All heights are relative
// to the floor on which the wearer stands.
Wrist::Pose pose_during(const Wrist::MovementPhase& phase, const Wrist::Pose& from, double time);

// Returns the height of this floor above that at the start of the phase, in metres.
double height_climbed(const Wrist::MovementPhase& phase, double time);

double steps_per_second(const Wrist::MovementPhase& phase);  // 0 if the movement has no steps

}  // namespace soc
