// Properties of the pixel formats, which are identified by four characters
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PixelFormatDescriptor {
  enum ColourClass : u32 { rgb = 3 };  // other values mean YCbCr, from 4 on with alpha
  enum Layout : u32 {
    rgb565 = 0,
    rgb10 = 1,
    rgba8 = 2,
    rgba16 = 3,
    rgb_and_alpha = 4,  // RGB, and alpha in a plane of its own
    ycc444 = 5,
    ycc422 = 6,
    ycc420 = 7,
    half_float = 8
  };
  enum Packing : u32 { separate = 0, tight = 1, passthrough = 2 };

  u32 code;
  u32 colour_class;
  u32 layout;
  u32 horizontal_subsampling, vertical_subsampling;  // subsampling of chroma; values below 2: none
  u32 size;                                          // RGB: bytes for a pixel; otherwise bits for a component
  u32 packing;
  u32 selectors = 0;  // one byte for each component; 0: the components are in their natural order

  bool is_rgb() const { return colour_class == rgb; }
};

const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code);  // null if there is no such format
// Returns whether colours can be brighter than white, unless the surface has the panel's colour space.
bool can_be_brighter(const PixelFormatDescriptor& format);
// Returns the number of bits that the hardware reads for a pixel in one of `planes`. Chroma without its own plane is
// interleaved with luma.
u32 bits_per_pixel(const PixelFormatDescriptor& format, u32 plane, u32 planes);
bool hasAlpha(const PixelFormatDescriptor* format);
bool isSurfaceFormatSupported(const HostSurface* surface);
// Returns whether the surface contains PQ-encoded signals, which reach the blender unchanged.
bool is_quantized(const HostSurface& surface);

}  // namespace GXV
