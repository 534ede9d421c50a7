// Records with which the host configures the steps of the dimming, and those that report pictures brighter than white.
// Parts and ratios are 16.16 numbers.
#pragma once
#include "display/protocol/swap.h"

struct DimmingRampRecord {
  u32 version;
  // The smallest part that is reached in steps, as the amount by which 1.0 exceeds it; 0: no steps.
  u32 floor;
  u32 steps_down, steps_up;  // number of steps between the floor and 1.0
  s32 trend;                 // trend of the picture; only with version 2
};
static_assert(sizeof(DimmingRampRecord) == 20);

struct HeadroomRecord {
  struct Layer {
    u8 is_shown, reserved[3];
    s32 ratio;  // brightest content of the picture divided by its white
    u32 surface;
  };
  u32 version;
  s32 gain;        // the part of their light that the layers emit
  s32 brightness;  // nits
  Layer layers[kSwapLayers];
};
static_assert(sizeof(HeadroomRecord) == 60);
