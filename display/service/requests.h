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
float display_nits();  // as whoever asked last wants them; 0: nobody has

// What the display measures of its light: a LightStatisticsFunction, and what it takes.
u64 als_function(u64 function, u64 data, u64 context);
