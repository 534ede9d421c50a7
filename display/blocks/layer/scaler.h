// Scales a layer to its size on the panel. The two planes are scaled separately, because chroma may have a lower
// resolution.
#pragma once
#include "display/blocks/layer/filters.h"
#include "display/blocks/layer/registers.h"

namespace GXV {

class LayerScaler {
 public:
  struct Size {
    u32 width, height;
  };
  struct Settings {
    std::array<Size, 2> planes;  // sizes of the planes after rotation
    Size destination;
    bool is_compressed;
    // Whether the scaler converts alpha from an extended range to the usual one, in which opaque pixels have the
    // highest value. In the extended range, higher values than those of white and of opaque pixels are possible.
    bool expands_alpha;
  };

  void invalidate_register_cache() { loaded_ = {}; }
  void program(const LayerRegisters& registers, const Settings& settings);

 private:
  static constexpr u32 kNoFilter = 10;
  struct SelectedFilters {
    u32 horizontal = kNoFilter, vertical = kNoFilter, second_horizontal = kNoFilter,
        second_vertical = kNoFilter;
    bool is_compressed = false, expands_alpha = false;
  };

  static void write_filter_table(const LayerRegisters& registers, u32 table, const ScalerFilter& filter,
                                 const ScalerFilter* alpha);

  SelectedFilters loaded_;
};

}  // namespace GXV
