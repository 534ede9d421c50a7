// How the host sets the steps in which layers get back their light, and what it is told of pictures that are brighter than
// white. Parts and ratios are 16.16.
#pragma once
#include "display/protocol/swap.h"

struct DimmingRampRecord {
  u32 version;
  u32 floor;                 // the smallest part that is reached by steps: how much more 1.0 is; 0: none is
  u32 steps_down, steps_up;  // between it and 1.0
  s32 trend;                 // of the picture, with version 2
};
static_assert(sizeof(DimmingRampRecord) == 20);

struct HeadroomRecord {
  struct Layer {
    u8 is_shown, reserved[3];
    s32 ratio;  // of its brightest content to its white
    u32 surface;
  };
  u32 version;
  s32 gain;        // part of their light that layers give
  s32 brightness;  // nits
  Layer layers[kSwapLayers];
};
static_assert(sizeof(HeadroomRecord) == 60);
