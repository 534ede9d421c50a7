// The panel's curves as the factory stores them: the first entries as they are, then how far each lies from the line
// through the two before it, in a Huffman code.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

constexpr u32 kPanelCurveEntries = 257;
using PanelCurves = std::array<std::array<u16, kPanelCurveEntries>, 3>;  // by colour channel

namespace GXV {

class HuffmanDecoder {
 public:
  // False: it is damaged, and the curves mean nothing.
  static bool decompress(std::span<const u8> stream, PanelCurves& curves);

 private:
  static constexpr u32 kSymbols = 8, kLongest = 8;
  struct Code {
    u8 symbol, length;
  };
  using Table = std::array<Code, 1 << kLongest>;  // by the next bits

  static bool build_table(const std::array<int, kSymbols>& lengths, Table& table);
};

}  // namespace GXV
