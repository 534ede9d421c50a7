// Colours and images in the model of the display pipe.
#pragma once
#include <array>
#include <vector>

#include "common/types.h"

namespace soc {

using Light = std::array<float, 3>;  // red, green and blue; 1.0 is full brightness

struct Pixel {
  Light colour;  // contains luma and colour differences until they are converted to red, green and blue
  float alpha;
  bool operator==(const Pixel&) const = default;
};

struct PanelRegion {
  u32 left, top, width, height;
};

template <typename Value>
struct Image {
  Image() = default;
  Image(u32 width, u32 height, Value value = {})
      : width(width), height(height), pixels(u64{width} * height, value) {}

  Value& at(u32 x, u32 y) { return pixels.at(u64{y} * width + x); }
  const Value& at(u32 x, u32 y) const { return pixels.at(u64{y} * width + x); }
  bool operator==(const Image&) const = default;

  u32 width = 0, height = 0;
  std::vector<Value> pixels{};  // pixels row by row
};

}  // namespace soc
