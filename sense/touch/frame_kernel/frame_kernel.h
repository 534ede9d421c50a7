// A small neural network that removes noise from a frame, so that only the effects of fingers remain.
#pragma once
// needs: sense/touch/frame_kernel/weights.cpp
#include "sense/touch/clean/glass.h"

struct FrameDenoisingWeights {
  float first[9];              // weights of 3 x 3 nodes, row by row
  float scales[4], biases[4];  // one value for each of the four channels
  float second[4][9], mixing2[4][4], biases2[4];
  float third[4][9], mixing3[4][4], biases3[4];
  float fourth[8][9], mixing4[8], bias4;
};
// For the large glass and for the small one. tools/make_touch_weights trains them.
extern const FrameDenoisingWeights kFrameDenoisingWeights[2];

using FramePlane = float[kCleanGlassRowCount][kCleanGlassColumnCount];
constexpr float kCountsPerNetworkUnit = 1024;  // counts in the network's unit
void cyclid_kernel_0_entry(const FramePlane& input, const FrameDenoisingWeights& weights, FramePlane& output);

// Removes the noise from a frame, unless all its values are faint.
void denoise_frame(const FrameDenoisingWeights& weights, s16 (&nodes)[kCleanGlassNodeCount]);

// These functions convert a frame for the network, which expects the last row first, and touches of the usual strength.
// Weak frames are therefore amplified. The gain is 0 if all values are so faint that the frame needs no network.
float frame_gain(const s16 (&nodes)[kCleanGlassNodeCount]);
void to_plane(const s16 (&nodes)[kCleanGlassNodeCount], float gain, FramePlane& plane);
