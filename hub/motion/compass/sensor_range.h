// The measuring range of this device's compass.
#pragma once
#include "common/types.h"

struct CompassMeasuringRange {
  float limit = 2400;  // in microtesla, on each axis
  bool is_found = false;
  bool limits_magnitude = false;  // whether `limit` applies to the field's strength instead of each axis
};
// Returns the range of the compass. The range is read at the first call, which must come after all services were
// started.
const CompassMeasuringRange& compass_measuring_range();
