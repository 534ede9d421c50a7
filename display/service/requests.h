// Requests that other services of this image send to the display.
#pragma once
#include <cstddef>
#include <span>

#include "common/types.h"

// Asks the display to change its brightness. The record has the format of the host's boot loader
// (display/protocol/boot_requests.h).
struct DisplayBrightnessRequest {
  u32 type = 7;
  u32 length = sizeof(DisplayBrightnessRequest);
  u32 unused[2] = {};
  float nits;
};
void ignix_request(std::span<const std::byte> request);  // sends a request; ignored while there is no display
float requested_display_nits();  // returns the brightness that was requested last; 0 if there was no request

// Controls the measurement of the light that the display itself emits. The result is used to correct the ambient light
// sensor, which this light disturbs. `function` is a LightStatisticsCommand.
u64 als_function(u64 function, u64 data, u64 context);
