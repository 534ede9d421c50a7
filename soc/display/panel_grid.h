// A figure that differs over the panel: known at 18 by 18 points, with lines between them.
#pragma once
#include <vector>

#include "soc/storage.h"

namespace soc {

class PanelGrid {
 public:
  static constexpr u32 kPoints = 18;

  // Where columns and rows of points lie, from the second one on, and the figures row by row.
  PanelGrid(const Storage& registers, u64 columns, u64 rows, u64 figures, float one);

  float at(u32 x, u32 y) const;

 private:
  struct Place {  // between two points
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
