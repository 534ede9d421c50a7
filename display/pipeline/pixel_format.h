// What the four characters of a pixel format mean.
#pragma once
#include "common/types.h"

namespace GXV {

struct PixelFormatDescriptor {
  enum ColourClass : u32 { rgb = 3 };

  u32 code;
  u32 colour_class;
  u32 layout;
  u32 horizontal_subsampling, vertical_subsampling;
  u32 size;  // RGB: bytes per pixel, otherwise bits per component
  u32 packing;
  u32 selectors;  // of the components, a byte each; 0: in their own order

  bool is_rgb() const { return colour_class == rgb; }
};

const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code);  // null: there is no such format
bool hasAlpha(const PixelFormatDescriptor* format);

}  // namespace GXV
