// The curves of the panel as the factory stores them. The first entries are stored directly. For the others, the
// difference from a linear extrapolation of the previous two is stored in a Huffman code.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

constexpr u32 kPanelCurveEntryCount = 257;
// A curve for each colour channel
using PanelResponseCurves = std::array<std::array<u16, kPanelCurveEntryCount>, 3>;

namespace GXV {

class HuffmanDecoder {
 public:
  // Returns false if the data are damaged. Then `curves` is not valid.
  static bool decompress(std::span<const u8> stream, PanelResponseCurves& curves);

 private:
  static constexpr u32 kSymbolCount = 8, kMaxCodeLength = 8;
  struct Code {
    u8 symbol, length;
  };
  using Table = std::array<Code, 1 << kMaxCodeLength>;  // indexed by the next bits

  static bool build_table(const std::array<int, kSymbolCount>& lengths, Table& table);
};

}  // namespace GXV
