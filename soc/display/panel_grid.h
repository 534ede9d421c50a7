// A value that varies across the panel. The display pipe's registers contain it for 18 x 18 points. Between the points,
// it is interpolated linearly.
#pragma once
#include <vector>

#include "soc/storage.h"

namespace soc {

class InterpolatedPanelGrid {
 public:
  static constexpr u32 kPointCount = 18;

  // `columns` and `rows` are the offsets of the registers with the positions of the points, except for the first point,
  // which is at 0. `values` is the offset of the registers with the values, row by row.
  InterpolatedPanelGrid(const RegisterStorage& registers, u64 columns, u64 rows, u64 values, float one);

  float at(u32 x, u32 y) const;

 private:
  struct Position {  // a position between two points
    u32 point;
    float part;
  };
  using Axis = std::vector<u32>;

  static Axis axis(const RegisterStorage& registers, u64 place);
  static Position find(const Axis& axis, u32 position);

  Axis columns_, rows_;
  std::vector<float> values_;
};

}  // namespace soc
