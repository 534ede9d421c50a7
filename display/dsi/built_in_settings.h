// Settings of the panel that is built into the watch
#pragma once
#include "display/dsi/settings.h"

constexpr DisplayTiming kLargePanel{.pixel_clock = 48'000'000,
                                    .columns = 396,
                                    .back_porch = 8,
                                    .front_porch = 128,
                                    .sync = 8,
                                    .rows = 484,
                                    .rows_back_porch = 1,
                                    .rows_front_porch = 49,
                                    .rows_sync = 1,
                                    .bits_per_pixel = 24,
                                    .is_command_mode = 1,
                                    .pixels_per_clock = 2,
                                    .refresh_rate = 60};
constexpr DisplayTiming kSmallPanel{.pixel_clock = 48'000'000,
                                    .columns = 352,
                                    .back_porch = 8,
                                    .front_porch = 112,
                                    .sync = 8,
                                    .rows = 430,
                                    .rows_back_porch = 1,
                                    .rows_front_porch = 55,
                                    .rows_sync = 1,
                                    .bits_per_pixel = 24,
                                    .is_command_mode = 1,
                                    .pixels_per_clock = 2,
                                    .refresh_rate = 60};

constexpr LinkSettings kPanelLink{.lanes = 1,
                                  .stop_wait = 40,
                                  .ends_transmissions = 1,
                                  .reference_clock = 24'000'000,
                                  .escape_divider = 6,
                                  .pll_n = 0,
                                  .pll_m = 151,
                                  .pll_start = 41,
                                  .pll_output = 15,
                                  .pll_dividers = {0, 0, 4, 8},
                                  .clock_to_fast = 115,
                                  .data_to_fast = 206,
                                  .clock_to_slow = 58,
                                  .data_to_slow = 35,
                                  .has_automatic_clock = 1,
                                  .host_0xE8 = {480, 1},
                                  .unused1 = {0x0303'0303, 0x0303'0303},
                                  .phy_0x28 = 5,
                                  .read_timeout = 25,
                                  .turnaround_timeout = 25};

constexpr PhySetting kPanelPhy[] = {{429, 255, 1},   {626, 255, 0},   {619, 255, 72}, {784, 255, 14},
                                    {1291, 255, 14}, {428, 255, 139}, {427, 255, 1},  {374, 255, 195}};
