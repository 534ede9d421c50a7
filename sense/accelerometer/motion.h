// Variances of the acceleration, as a measure of the wrist's recent movement. In the second generation, they are only
// calculated while the continuous heart-rate algorithm runs, since only this algorithm divides the samples into blocks.
#pragma once
#include "common/types.h"

struct accel_motion {
  u64 time;       // time of the latest sample; 0: there is none
  s32 magnitude;  // variance of the filtered magnitude, in 1/2^24 g^2
  // Variance of each axis over the latest five blocks of samples, in 1/2^24 g^2; `accel_complete_block` ends a block.
  s32 axes[3];
};
accel_motion accel_latest_motion();
void accel_stats_client(const struct accel_sample* sample);
void accel_complete_block();  // updates the variances of the axes with the next sample
// Forgets all earlier samples. Each measurement of the heart rate begins with this: if the wrist has turned since the
// previous measurement, old samples would look like movement.
void accel_discard_samples();
void accel_reset_magnitude_variance();
