// Makes a layer as large as its place on the panel. Its two planes are scaled by themselves, as colours may be coarser.
#pragma once
#include "display/blocks/layer/filters.h"
#include "display/blocks/layer/registers.h"

namespace GXV {

class LayerScaler {
 public:
  struct Size {
    u32 width, height;
  };
  struct Work {
    std::array<Size, 2> planes;  // as they are turned
    Size destination;
    bool is_compressed;
    bool expands_alpha;  // which is stored like colours that can be brighter than white
  };

  void forget() { loaded_ = {kNothing, kNothing, kNothing, kNothing}; }
  void program(const LayerRegisters& registers, const Work& work);

 private:
  static constexpr u32 kNothing = 10;
  struct Choice {
    u32 across, down, second_across, second_down;
    bool operator==(const Choice&) const = default;
  };

  static void write_table(const LayerRegisters& registers, u32 table, const ScalerFilter& filter,
                          const ScalerFilter* alpha);

  Choice loaded_{kNothing, kNothing, kNothing, kNothing};
  bool expands_alpha_ = false, is_compressed_ = false;
};

}  // namespace GXV
