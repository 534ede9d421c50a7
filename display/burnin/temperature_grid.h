// How warm the panel is, as the statistics unit wants it: points of a grid in steps of a quarter degree above the coldest
// one, stretched to what eight bits can hold, and tables of what such a step does to each colour.
#pragma once
#include <span>
#include <vector>

#include "display/burnin/levels.h"

// Who knows the temperature of parts of the panel.
struct PanelTemperatures {
  virtual std::span<const u32> axis(
      u32 which) const = 0;  // 0: columns, 1: rows; where each part ends, in pixels
  virtual s32 cell_temperature(u32 column, u32 row) const = 0;  // degrees in 16.16

 protected:
  ~PanelTemperatures() = default;
};

struct BicTemperatureGrid {
  struct Axis {
    std::vector<u32> bounds, slopes;  // of the parts, up to the panel's edge
  };
  std::array<Axis, 2> axes;
  std::vector<std::vector<u32>> rows;  // one more than there are parts, and so are their points
  BicTemperatureTable tables;

  // Without temperatures of its parts all of the panel has that one.
  static BicTemperatureGrid of(const BicTemperatureTable& table, u32 width, u32 height,
                               const PanelTemperatures& parts);
  static BicTemperatureGrid of(const BicTemperatureTable& table, u32 width, u32 height, s32 temperature);
};
