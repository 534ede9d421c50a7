// A value for each subpixel of one colour, which the display pipe reads from a map in memory (coded_map.h). The map
// either has a sample for every subpixel, or only for every second or fourth one, and the pipe interpolates the values
// in between. If a frame only updates a part of the panel, registers select which rows of the map are read.
#pragma once
#include "soc/core/core.h"
#include "soc/storage.h"

namespace soc {

class PanelCorrectionMap {
 public:
  struct
      RegisterOffsets {  // register offsets for the first colour; the registers for the other colours follow
    u64 format, geometry, entries, entries_size, data, data_size, part;
  };
  struct Source {
    const RegisterStorage& registers;
    const Core& core;
    bool is_partial;
  };

  PanelCorrectionMap(const Source& source, const RegisterOffsets& places, u32 colour, u32 sample_bits);

  float at(u32 x, u32 y) const {
    const u32 column = x >> x_shift_, row = y >> y_shift_;
    if (x_shift_ + y_shift_ == 0) return sample(column, row);
    const float right = fraction_within_cell(x, x_shift_), down = fraction_within_cell(y, y_shift_);
    const auto across = [&](u32 of) {
      return right ? sample(column, of) * (1 - right) + sample(column + 1, of) * right : sample(column, of);
    };
    return down ? across(row) * (1 - down) + across(row + 1) * down : across(row);
  }

 private:
  static float fraction_within_cell(u32 position, u32 shift) {
    return static_cast<float>(position % (1u << shift)) / static_cast<float>(1u << shift);
  }
  float sample(u32 column, u32 row) const { return static_cast<float>(samples_.at(row * columns_ + column)); }

  u32 x_shift_, y_shift_, columns_;
  std::vector<u32> samples_;  // row by row; 0 in rows that were not read
};

}  // namespace soc
