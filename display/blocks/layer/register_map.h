// Registers of the first layer pipe. The registers of its planes are consecutive.
#pragma once
#include "display/blocks/layer/registers.h"

namespace GXV::layer_pipe {

union LayerControl {
  static constexpr u32 offset = 0x50004;
  u32 word = 0;
  Bit32<0> is_unscaled;
  Bit32<4> is_unscaled_2;
  Bit32<8> is_height_unscaled;  // only set for 4:2:2 video
  Bit32<12> are_planes_unscaled;
  Field32<16, 17> is_encoded;
  Bit32<30> is_expanded;
  Bit32<31> enabled;
};

using FetchMode = WordRegister<0x5000C>;  // 0x50010 contains the mode for half-float formats
using FetchOptions = WordRegister<0x50020>;
using TwiddledSizeExponents = WordRegister<0x50024>;
using CompressionHeaderControl = WordRegister<0x50028>;
using PlaneStartAddress = WordRegister<0x50030>;
using PlaneEndAddress = WordRegister<0x50040>;
using CompressionHeaderStart = WordRegister<0x50048>;
using CompressionHeaderEnd = WordRegister<0x50058>;
using BytesPerRow = WordRegister<0x50060>;

using SourceOrigin = HalfwordPairRegister<0x50068>;  // x, y
using SourceSize = HalfwordPairRegister<0x50070>;
using SourceSpan = HalfwordPairRegister<0x50078>;  // width and x of the whole layer, not of a plane
using DestinationOrigin = HalfwordPairRegister<0x5007C>;
using DestinationSize = HalfwordPairRegister<0x50080>;
// The first of four registers, each with two values of `Layer::edges`
using LayerEdges = HalfwordPairRegister<0x50084>;
using RegionMask = WordRegister<0x50094>;
using RegionOrigin = HalfwordPairRegister<0x50098>;
using RegionSize = HalfwordPairRegister<0x500A8>;

using CounterHoldControl = WordRegister<0x5015C>;
using FrameCounter = WordRegister<0x50160>;
using DecompressionStatus = WordRegister<0x50184>;

// Copies of some registers in the hardware. The firmware must write each value to both.
using LayerControlCopy = WordRegister<0x51004>;
using LayerFormatCopy = WordRegister<0x51008>;
using PlaneStartAddressCopy = WordRegister<0x5100C>;
using PlaneEndAddressCopy = WordRegister<0x51014>;
using CompressionHeaderStartCopy = WordRegister<0x5101C>;
using CompressionHeaderEndCopy = WordRegister<0x51024>;

}  // namespace GXV::layer_pipe
