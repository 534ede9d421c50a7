// Requests that other services send to the display.
#pragma once
#include <cstddef>
#include <span>

#include "common/types.h"

// Requests in the format of the host's boot loader. They have no effect while there is no display.
struct DisplayBrightnessRequest {
  u32 type = 7;
  u32 length = sizeof(DisplayBrightnessRequest);
  u32 unused[2] = {};
  float nits;
};
void ignix_request(std::span<const std::byte> request);
float display_nits();  // the brightness that was requested last; 0: none

// Controls the measurement of the display's light. `function` is a LightStatisticsFunction.
u64 als_function(u64 function, u64 data, u64 context);
