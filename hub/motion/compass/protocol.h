// Messages about the compass between the host and this image. Each begins with its code.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] ResetCompassSampleCount {
  static constexpr u8 kCommandCode = 23;
  u8 code = kCommandCode;
};

// Sent after every 180,000 samples, which takes half an hour.
struct [[gnu::packed]] CompassReport {
  u8 code = 31;
  u8 unused[3]{};
  u64 samples;  // number of samples since the host has last restarted the count
};

// Reports that a magnetic object may have magnetised the device, and that the hub has therefore tried to clean the
// compass with its coils. This never happens with the drivers of this image, because their property kCompassStatus
// (hub/sensors/kinds/compass.h) is 0.
struct [[gnu::packed]] MagneticDisturbance {
  u8 code = 64;
  u64 since_event, since_last_report;  // in microseconds
  u32 events;
  u8 saturation_ended, has_swung, is_saturated_long, is_repeated;
  u8 unused[4]{};
};
static_assert(sizeof(CompassReport) == 12 && sizeof(MagneticDisturbance) == 29);
