// What the link to the panel is set up with: little-endian records among the properties of its controller. Where a field
// has no other name here, it goes into a register as it is (register_images.cpp).
#pragma once
#include <span>

#include "common/types.h"

struct DisplayTiming {
  u32 pixel_clock;  // Hz
  u32 columns, more_columns, back_porch, front_porch, sync;
  u32 rows, rows_back_porch, rows_front_porch, rows_sync;
  u32 bits_per_pixel;
  u32 is_command_mode;  // the panel keeps its picture
  u32 pixels_per_clock;
  u32 refresh_rate;  // Hz
};
static_assert(sizeof(DisplayTiming) == 56);
constexpr u32 round_to_even(u32 pixels) { return pixels + pixels % 2; }  // links and panels take pairs

struct LinkSettings {
  u32 lanes;
  u32 maps_lanes, lane_map[4];
  u32 stop_wait;
  u32 ends_transmissions;
  u32 reference_clock;  // Hz
  u32 escape_divider;
  u32 pll_n, pll_m, pll_p;
  u32 pll_start;
  u32 pll_fields[4];  // 2, 2, 6 and 4 bits
  u32 pll_output;     // bits 3 and 4: its divider
  u32 pll_dividers[4];
  u32 unused0;
  u32 clock_to_fast, data_to_fast;  // times that the lanes take, in bytes
  u32 clock_to_slow, data_to_slow;
  u32 host_0x108;
  u32 overrides_pixel_format, pixel_format, phy_pixel_format[2];
  u32 has_automatic_clock;  // of the lane, in command mode
  u32 host_0xE4, host_0xE8[2];
  u32 unused1[2];
  u32 phy_0x28;
  u32 read_timeout, turnaround_timeout;
};
static_assert(sizeof(LinkSettings) == 168);

struct PhySetting {  // of a register behind the lanes' test pins
  u32 address, mask, value;
};
