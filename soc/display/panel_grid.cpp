#include "soc/display/panel_grid.h"

#include <algorithm>

namespace soc {

InterpolatedPanelGrid::InterpolatedPanelGrid(const RegisterStorage& registers, u64 columns, u64 rows,
                                             u64 values, float one)
    : columns_(axis(registers, columns)), rows_(axis(registers, rows)), values_(kPointCount * kPointCount) {
  for (float& value : values_) {
    value = static_cast<float>(registers.get(values)) / one;
    values += 4;
  }
}

InterpolatedPanelGrid::Axis InterpolatedPanelGrid::axis(const RegisterStorage& registers, u64 place) {
  Axis axis{0};
  for (u32 i = 0; i + 1 < kPointCount; ++i) axis.push_back(static_cast<u32>(registers.get(place + 4 * i)));
  return axis;
}

InterpolatedPanelGrid::Position InterpolatedPanelGrid::find(const Axis& axis, u32 position) {
  u32 point = 0;
  while (point + 2 < kPointCount && axis[point + 1] <= position && axis[point + 2] > axis[point + 1]) ++point;
  const u32 width = axis[point + 1] - axis[point];
  const float part = width ? static_cast<float>(position - axis[point]) / static_cast<float>(width) : 0;
  return {point, std::min(part, 1.0f)};
}

float InterpolatedPanelGrid::at(u32 x, u32 y) const {
  const Position column = find(columns_, x), row = find(rows_, y);
  const float* const corner = &values_[row.point * kPointCount + column.point];
  const auto across = [&](const float* from) { return from[0] + (from[1] - from[0]) * column.part; };
  return across(corner) + (across(corner + kPointCount) - across(corner)) * row.part;
}

}  // namespace soc
