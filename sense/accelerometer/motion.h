// How the wrist has moved lately: variances of what the accelerometer measures.
#pragma once
#include "common/types.h"

struct accel_motion {
  u64 time;       // of the latest sample; 0: there was none
  s32 magnitude;  // variance of the filtered magnitude, in 1/2^24
  s32 axes[3];    // variances since the last snapshots
};
accel_motion accel_latest_motion();
void accel_stats_client(const struct accel_sample* sample);
void accel_request_snapshot();  // the axes' windows move on with the next sample
void accel_clear_magnitude();
