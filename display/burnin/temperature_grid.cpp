#include "display/burnin/temperature_grid.h"

#include <algorithm>
#include <cmath>

namespace {
BicTemperatureGrid::Axis clip_axis(std::span<const u32> bounds, u32 size) {
  BicTemperatureGrid::Axis axis;
  u32 before = 0;
  for (const u32 bound : bounds.empty() ? std::span<const u32>(&size, 1) : bounds) {
    axis.bounds.push_back(bound);
    axis.slopes.push_back(bound > before ? (0x20'0000 / (bound - before) + 1) >> 1 : 0);
    before = bound;
    if (bound >= size) break;
  }
  return axis;
}

float value_at(const std::array<u32, 33>& table, float position) {
  const float last = static_cast<float>(table.size() - 1);
  position = std::clamp(position, 0.0f, last);
  const u32 index = static_cast<u32>(position);
  if (index == table.size() - 1) return static_cast<float>(table[index]);
  const float from = static_cast<float>(table[index]), to = static_cast<float>(table[index + 1]);
  return from + (position - static_cast<float>(index)) * (to - from);
}

struct UniformTemperature final : PanelTemperatures {
  explicit UniformTemperature(s32 temperature) : temperature(temperature) {}
  std::span<const u32> axis(u32) const override { return {}; }
  s32 cell_temperature(u32, u32) const override { return temperature; }
  const s32 temperature;
};
}  // namespace

BicTemperatureGrid BicTemperatureGrid::of(const BicWearByTemperatureTable& table, u32 width, u32 height,
                                          const PanelTemperatures& parts) {
  constexpr double kRange = 255 << 14;  // the highest code, 255, with 14 additional bits
  BicTemperatureGrid grid;
  grid.axes = {clip_axis(parts.axis(0), width), clip_axis(parts.axis(1), height)};
  const u32 columns = static_cast<u32>(grid.axes[0].bounds.size()) + 1;
  const u32 rows = static_cast<u32>(grid.axes[1].bounds.size()) + 1;
  s32 lowest = parts.cell_temperature(0, 0), highest = lowest;
  const auto for_each = [&](auto visit) {
    for (u32 row = 0; row < rows; ++row)
      for (u32 column = 0; column < columns; ++column) visit(row, parts.cell_temperature(column, row));
  };
  for_each([&](u32, s32 value) {
    lowest = std::min(lowest, value);
    highest = std::max(highest, value);
  });
  const double stretch = highest > lowest ? kRange / (highest - lowest) : 1;
  grid.rows.resize(rows);
  for_each([&](u32 row, s32 value) {
    grid.rows[row].push_back(static_cast<u32>((value - lowest) * stretch + 0x2000) >> 14);
  });
  for (u32 channel = 0; channel < table.size(); ++channel)
    for (u32 k = 0; k < table[channel].size(); ++k) {
      const double position = std::ldexp(lowest, -17) + k / stretch;
      grid.tables[channel][k] =
          static_cast<u32>(value_at(table[channel], static_cast<float>(position)) + 0.5f);
    }
  return grid;
}

BicTemperatureGrid BicTemperatureGrid::of(const BicWearByTemperatureTable& table, u32 width, u32 height,
                                          s32 temperature) {
  return of(table, width, height, UniformTemperature(temperature));
}
