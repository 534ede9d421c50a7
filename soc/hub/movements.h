// How each movement changes where the wrist is and how it is turned.
#pragma once
#include "soc/hub/wrist.h"

namespace soc {

constexpr double kGravity = 9.80665;

// After some time of a phase that began in another pose.
Wrist::Pose move(const Wrist::Phase& phase, const Wrist::Pose& from, double time);

double steps_per_second(const Wrist::Phase& phase);  // 0: it has none

}  // namespace soc
