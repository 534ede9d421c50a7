// A value that differs across the panel: stored for 18 by 18 points, and interpolated linearly between them.
#pragma once
#include <vector>

#include "soc/storage.h"

namespace soc {

class PanelGrid {
 public:
  static constexpr u32 kPoints = 18;

  // `columns` and `rows`: registers with the positions of the points, except the first one, which is 0. `figures`:
  // registers with the values, row by row.
  PanelGrid(const Storage& registers, u64 columns, u64 rows, u64 figures, float one);

  float at(u32 x, u32 y) const;

 private:
  struct Place {  // position between two points
    u32 point;
    float part;
  };
  using Axis = std::vector<u32>;

  static Axis axis(const Storage& registers, u64 place);
  static Place find(const Axis& axis, u32 position);

  Axis columns_, rows_;
  std::vector<float> figures_;
};

}  // namespace soc
