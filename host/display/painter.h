// Paints test pictures into surfaces, in all formats that the display pipe supports, as a camera, a video decoder or
// the GPU would do.
//
//   const Surface video = paint(driver, {.format = '420v', .width = 320, .height = 240}, [](u32 x, u32 y) { ... });
#pragma once
#include <functional>

#include "host/display/driver.h"

namespace host {

struct Colour {
  float red, green, blue;  // as sRGB values
  float alpha = 1;
};
using PixelFunction = std::function<Colour(u32 x, u32 y)>;

struct Canvas {
  u32 format = 'BGRA';
  u32 width, height;
  u8 tiling = SurfacePlane::kLinear;    // formats with several planes must be linear
  bool is_compressed = false;           // the format is compressed, but every tile is stored uncompressed
  u8 colour_space = kPanelColourSpace;  // 0: sRGB
  u8 transfer_function = kSrgbTransferFunction;
  u8 matrix = kRec709Matrix;  // conversion between RGB and YCbCr, for video formats

  static constexpr u8 kPanelColourSpace = 12, kSrgbTransferFunction = 13, kPqTransferFunction = 16;
  static constexpr u8 kRec709Matrix = 1, kRec601Matrix = 6, kRec2020Matrix = 9;
};

Surface paint(DisplayDriver& driver, const Canvas& canvas, const PixelFunction& painting);

}  // namespace host
