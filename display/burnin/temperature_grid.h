// The temperature of the panel in the format of the hardware that collects the burn-in statistics: a grid of codes from
// 0, the coldest point, to 255, the warmest one, and for each colour a table with the effect of these codes on the
// wear.
#pragma once
#include <span>
#include <vector>

#include "display/burnin/levels.h"

// The temperatures of the parts of the panel
struct PanelTemperatures {
  virtual std::span<const u32> axis(
      u32 which) const = 0;  // 0: columns, 1: rows; returns the end of each part in pixels
  virtual s32 cell_temperature(u32 column, u32 row) const = 0;  // returns degrees (16.16)

 protected:
  ~PanelTemperatures() = default;
};

struct BicTemperatureGrid {
  struct Axis {
    // The end of each part in pixels, and the reciprocal of its size with 20 fractional bits. Parts beyond the edge of
    // the panel are omitted.
    std::vector<u32> bounds, slopes;
  };
  std::array<Axis, 2> axes;
  // Temperatures at the corners of the panel's parts. There is one more row of corners than of parts, and each row has
  // one more corner than parts.
  std::vector<std::vector<u32>> rows;
  BicWearByTemperatureTable tables;

  // Creates the grid from the temperatures of the panel's parts, or from a single temperature of the whole panel.
  static BicTemperatureGrid of(const BicWearByTemperatureTable& table, u32 width, u32 height,
                               const PanelTemperatures& parts);
  static BicTemperatureGrid of(const BicWearByTemperatureTable& table, u32 width, u32 height,
                               s32 temperature);
};
