// Messages between the service of the light sensor and the block that measures the light of the display.
#pragma once
#include "common/types.h"

enum LightStatisticsCommand : u64 {
  kConfigureLightStatistics = 0,  // data: LightStatisticsSettings
  kEnableLightStatistics = 1,
  kDisableLightStatistics = 2,
  kAbortLightStatistics = 3,
  kSetLightStatisticsCallback = 4,  // sets the callback and its context
};
struct LightStatisticsSettings {
  u32 colours[3];
  u32 count;
  struct {
    u32 x, y, width, height;
  } rectangles[16];
};
enum LightMessage : u32 { kLightSumsMeasured = 0, kLightMeasurementAborted = 1 };
struct FrameLightSums {
  u64 time;
  u32 sums[16];  // sums[i]: light of the rectangles 0 to i of LightStatisticsSettings
  u32 frame, reserved;
};
static_assert(sizeof(FrameLightSums) == 80);
using LightCallback = void (*)(void* context, u32 message, const FrameLightSums* frame);
