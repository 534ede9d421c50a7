// Messages between the service of the light sensor and the block that measures the light of the display.
#pragma once
#include "common/types.h"

enum LightStatisticsFunction : u64 {
  kLightConfigure = 0,  // data: LightStatisticsSettings
  kLightEnable = 1,
  kLightDisable = 2,
  kLightAbort = 3,
  kLightSetCallback = 4,  // sets the callback and its context
};
struct LightStatisticsSettings {
  u32 colours[3];
  u32 count;
  struct {
    u32 x, y, width, height;
  } rectangles[16];
};
enum LightMessage : u32 { kLightFrame = 0, kLightAborted = 1 };
struct LightFrame {
  u64 time;
  u32 sums[16];  // sums[i]: light of the rectangles 0 to i of LightStatisticsSettings
  u32 frame, reserved;
};
static_assert(sizeof(LightFrame) == 80);
using LightCallback = void (*)(void* context, u32 message, const LightFrame* frame);
