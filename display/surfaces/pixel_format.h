// What the four characters of a pixel format mean.
#pragma once
#include "display/protocol/surface.h"

namespace GXV {

struct PixelFormatDescriptor {
  enum ColourClass : u32 { rgb = 3 };  // others: YCbCr, from 4 on with alpha
  enum Layout : u32 {
    rgb565 = 0,
    rgb10 = 1,
    rgba8 = 2,
    rgba16 = 3,
    rgb_and_alpha = 4,  // in planes of their own
    ycc444 = 5,
    ycc422 = 6,
    ycc420 = 7,
    half_float = 8
  };
  enum Packing : u32 { separate = 0, tight = 1, passthrough = 2 };

  u32 code;
  u32 colour_class;
  u32 layout;
  u32 horizontal_subsampling, vertical_subsampling;  // of the colour; below 2: none
  u32 size;                                          // RGB: bytes per pixel, otherwise bits per component
  u32 packing;
  u32 selectors = 0;  // of the components, a byte each; 0: in their own order

  bool is_rgb() const { return colour_class == rgb; }
};

const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code);  // null: there is no such format
bool can_be_brighter(
    const PixelFormatDescriptor& format);  // than white, unless the surface has the panel's gamut
// What the hardware reads for a pixel in one of `planes`. Colours without a plane of their own lie between the luma.
u32 bits_per_pixel(const PixelFormatDescriptor& format, u32 plane, u32 planes);
bool hasAlpha(const PixelFormatDescriptor* format);
bool isSurfaceFormatSupported(const HostSurface* surface);
// Its signals are those of the perceptual quantizer, and reach the blender as they are.
bool is_quantized(const HostSurface& surface);

}  // namespace GXV
