// Properties of the pixel formats, which are identified by four characters
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PixelFormatDescriptor {
  enum ColourClass : u32 { rgb = 3 };  // 0 to 2: YCbCr; 4 to 7: YCbCr with alpha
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
  enum Packing : u32 { padded = 0, tight = 1, passthrough = 2 };

  u32 code;
  u32 colour_class;
  u32 layout;
  u32 horizontal_subsampling, vertical_subsampling;  // subsampling of chroma; 0 and 1 mean none
  u32 size;                                          // RGB: bytes per pixel; otherwise: bits per component
  u32 packing;
  u32 selectors = 0;  // position of each component, one byte per component; 0: the natural order

  bool is_rgb() const { return colour_class == rgb; }
};

const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code);  // returns null if there is no such format
// Returns whether the format can contain colours that are brighter than white. The result is not valid for surfaces in
// the panel's colour space.
bool supports_extended_range(const PixelFormatDescriptor& format);
// Returns the number of bits per pixel that the hardware reads from one plane of a surface with `planes` planes. Chroma
// without its own plane is interleaved with luma.
u32 bits_per_pixel(const PixelFormatDescriptor& format, u32 plane, u32 planes);
bool hasAlpha(const PixelFormatDescriptor* format);
bool isSurfaceFormatSupported(const HostSurface* surface);
// Returns whether the surface contains PQ signals (perceptual quantizer) in the panel's colour space. The blender
// receives such signals unchanged.
bool is_perceptually_quantized(const HostSurface& surface);

}  // namespace GXV
