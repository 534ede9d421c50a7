// The settings of the link to the panel. They are little-endian records among the properties of the controller. A field
// with a generic name is written to a register without changes (register_images.cpp).
#pragma once
#include <span>

#include "common/types.h"

struct DisplayTiming {
  u32 pixel_clock;  // Hz
  u32 columns, more_columns, back_porch, front_porch, sync;
  u32 rows, rows_back_porch, rows_front_porch, rows_sync;
  u32 bits_per_pixel;
  u32 is_command_mode;  // the panel stores its picture
  u32 pixels_per_clock;
  u32 refresh_rate;  // Hz
};
static_assert(sizeof(DisplayTiming) == 56);
// Links and panels process pairs of pixels.
constexpr u32 round_to_even(u32 pixels) { return pixels + pixels % 2; }

struct LinkSettings {
  u32 lanes;
  u32 maps_lanes, lane_map[4];
  u32 stop_wait;
  u32 ends_transmissions;
  u32 reference_clock;  // Hz
  u32 escape_divider;
  u32 pll_n, pll_m, pll_p;
  u32 pll_start;
  u32 pll_fields[4];  // with 2, 2, 6 and 4 bits
  u32 pll_output;     // bits 3 and 4 select the divider of the data rate, see lane_rate()
  u32 pll_dividers[4];
  u32 unused0;
  // Time in which the clock lane and the data lanes switch to high speed and back, in cycles of the byte clock.
  u32 clock_to_fast, data_to_fast;
  u32 clock_to_slow, data_to_slow;
  u32 host_0x108;
  u32 overrides_pixel_format, pixel_format, phy_pixel_format[2];
  u32 has_automatic_clock;  // whether the clock lane is switched automatically in command mode
  u32 host_0xE4, host_0xE8[2];
  u32 unused1[2];
  u32 phy_0x28;
  u32 read_timeout, turnaround_timeout;
};
static_assert(sizeof(LinkSettings) == 168);

struct PhySetting {  // a register of the lanes, which is set through their test pins
  u32 address, mask, value;
};
