// What other services want of the display.
#pragma once
#include <cstddef>
#include <span>

#include "common/types.h"

// Requests in the form in which the host's boot loader makes them; nothing happens while there is no display.
struct DisplayBrightnessRequest {
  u32 type = 7;
  u32 length = sizeof(DisplayBrightnessRequest);
  u32 unused[2] = {};
  float nits;
};
void ignix_request(std::span<const std::byte> request);

// Statistics of the light that the display gives off.
enum LightStatisticsFunction : u64 {
  kLightConfigure = 0,  // LightStatisticsSettings
  kLightEnable = 1,
  kLightDisable = 2,
  kLightAbort = 3,
  kLightCall = 4,  // the function with the context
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
  u32 sums[16];  // up to and including each rectangle
  u32 frame, reserved;
};
static_assert(sizeof(LightFrame) == 80);
using LightCallback = void (*)(void* context, u32 message, const LightFrame* frame);
u64 als_function(u64 function, u64 data, u64 context);
