// The register that describes the pixel format of a layer in memory and the rotation of the layer.
#pragma once
#include "common/fields.h"
#include "display/surfaces/pixel_format.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

// Clockwise rotation or reflection of a layer. kMirrored exchanges left and right, kFlippedVertically exchanges top and
// bottom.
enum LayerOrientation : u32 { kUpright, kRotated90, kRotated180, kRotated270, kMirrored, kFlippedVertically };

constexpr bool is_quarter_turn(u32 rotation) { return rotation == kRotated90 || rotation == kRotated270; }

union LayerFormat {
  static constexpr u32 offset = 0x5001C;
  u32 word = 0;
  Field32<0, 1> tiling;
  Bit32<2> is_turned;  // a quarter turn counter-clockwise, or clockwise if the next two bits are also set
  Bit32<3> is_mirrored;
  Bit32<4> is_upside_down;
  Field32<13, 20> selectors;  // two bits for each component
  Field32<21, 22> is_rgb;
  Bit32<23> has_two_planes;
  Field32<24, 25> element_size;
  Field32<26, 27> definition;
  Bit32<28> is_tight;
  Bit32<29> is_passthrough;
  Bit32<30> is_compressed;
};

LayerFormat make_layer_format(const Layer& layer, const PixelFormatDescriptor& format);

}  // namespace GXV
