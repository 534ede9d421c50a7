// Creates surfaces for tests of the display.
#pragma once
#include "host/display/driver.h"

// Returns a surface of one colour, which is given as 0xRRGGBB.
inline host::Surface filled(host::DisplayDriver& driver, u32 width, u32 height, u32 colour) {
  const host::Surface surface = driver.allocate(width, height);
  for (u32 y = 0; y < height; ++y)
    for (u32 x = 0; x < width; ++x) surface.pixel(x, y) = 0xFF00'0000 | colour;
  return surface;
}
