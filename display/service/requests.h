// Requests that other services of this image send to the display.
#pragma once
#include <cstddef>
#include <span>

#include "common/types.h"

// Requests the brightness of the display, in the format of the host's boot loader (display/protocol/boot_requests.h).
struct DisplayBrightnessRequest {
  u32 type = 7;
  u32 length = sizeof(DisplayBrightnessRequest);
  u32 unused[2] = {};
  float nits;
};
void ignix_request(std::span<const std::byte> request);  // sends a request; ignored while there is no display
float display_nits();  // returns the brightness that was requested last; 0 if there was no request

// Controls the measurement of the display's own light, since this light disturbs the ambient light sensor. `function`
// is a LightStatisticsFunction.
u64 als_function(u64 function, u64 data, u64 context);
