// What the compass of this device can measure.
#pragma once
#include "common/types.h"

struct CompassRange {
  float limit = 2400;  // microtesla, on each axis
  bool is_found = false;
  bool tells_by_magnitude = false;  // when it has had too much; else by axes
};
const CompassRange& compass_range();  // asked once, when all services can be found
