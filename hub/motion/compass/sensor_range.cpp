/*
 * Reads the compass's properties once, at the first call, and keeps the result from then on.
 */
#include "hub/motion/compass/sensor_range.h"

#include "hub/motion/core/sensor.h"
#include "hub/sensors/compass/magnetometer.h"

namespace {
CompassMeasuringRange read_range() {
  constexpr float kCoarseLimit = 4800;
  QVRHMXServiceInterface compass;
  CompassMeasuringRange range;
  // Without a compass, the defaults remain, with `is_found` false, and later calls return them
  // too.
  if (compass.find(kSensorUsagePage, kCompassUsage) != IoStatus::ok) return range;
  range.is_found = true;
  range.limits_magnitude = compass.getPropertyU8(kCompassStatus);
  // The coarse limit applies only to compasses that are limited on each axis.
  if (!range.limits_magnitude && compass.getPropertyU8(Magnetometer::kHasCoarseResolution))
    range.limit = kCoarseLimit;
  return range;
}
}  // namespace

const CompassMeasuringRange& compass_measuring_range() {
  static const CompassMeasuringRange range = read_range();
  return range;
}
