// Records with which the host configures how the layers are dimmed in steps (dimming_ramp.h), and records that report
// pictures with content brighter than white. Parts and ratios are 16.16 numbers.
#pragma once
#include "display/protocol/swap.h"

struct DimmingRampRecord {
  u32 version;
  // The smallest gain that is reached in steps is 1 / (1 + floor). If `floor` is 0, the gain changes in a single step.
  u32 floor;
  // Number of steps in which the gain decreases from 1.0 to the smallest gain, and increases back. `steps_down` has no
  // effect in this image, which always decreases the gain in a single step.
  u32 steps_down, steps_up;
  // Trend of the picture's brightness; only in version 2. If it is at least the limit of
  // DimmingRamp::set_brightness_trend_limit(), the gain decreases in steps. This image sets no limit.
  s32 trend;
};
static_assert(sizeof(DimmingRampRecord) == 20);

struct HeadroomRecord {
  struct Layer {
    u8 is_shown, reserved[3];
    s32 ratio;  // brightness of the layer's brightest content divided by that of white
    u32 surface;
  };
  u32 version;
  s32 gain;        // factor by which the layers are dimmed
  s32 brightness;  // brightness of the panel in nits, as a 16.16 number; 1 nit until the host has set a brightness
  Layer layers[kSwapLayerCount];
};
static_assert(sizeof(HeadroomRecord) == 60);
