#include "soc/display/surface_reader.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <stdexcept>

namespace soc {
namespace {
// Two fields of a surface's format identify an RGB format: the size of its elements (here shifted by 2), and the
// variant of this size.
enum RgbFormat : u32 {
  k565 = 0 << 2 | 2,
  k10Bits = 1 << 2 | 0,
  k8Bits = 1 << 2 | 1,
  k16Bits = 2 << 2 | 0,
  kHalfFloats = 2 << 2 | 2,
  k10BitsAndAlpha = 3 << 2 | 0,
};
enum YccSubsampling : u32 { k444, k422, k420 };
constexpr u32 kRowMajorTilesLayout = 1, kTwiddledLayout = 2, kTiledLayout = 3, kTileBytes = 16384;

float half_to_float(u32 bits) {
  const int exponent = static_cast<int>(bits >> 10 & 31);
  const float fraction = static_cast<float>(bits & 0x3FF);
  const float value = exponent ? std::ldexp(1024 + fraction, exponent - 25) : std::ldexp(fraction, -24);
  return bits >> 15 ? -value : value;
}

// Returns the position of an element in a twiddled surface. The bits of both coordinates alternate, beginning with x.
// The remaining bits of the longer side are the highest.
u64 twiddled_index(u32 x, u32 y, u32 width_bits, u32 height_bits) {
  u64 index = 0;
  u32 to = 0;
  for (u32 bit = 0; bit < width_bits || bit < height_bits; ++bit) {
    if (bit < width_bits) index |= u64{x >> bit & 1} << to++;
    if (bit < height_bits) index |= u64{y >> bit & 1} << to++;
  }
  return index;
}
}  // namespace

SurfacePlaneReader::SurfacePlaneReader(SurfaceFormat format, bool is_second, Layout layout,
                                       std::span<const std::byte> memory, std::span<const std::byte> headers)
    : format_(format), is_second_(is_second), layout_(layout), memory_(memory), headers_(headers) {
  constexpr u32 kRgbBytes[] = {2, 4, 8, 4};
  if (std::ranges::any_of(headers, [](std::byte each) { return each != std::byte{}; }))
    throw std::runtime_error("the display pipe's model cannot expand compressed tiles");
  if (!format.is_rgb) return;
  element_bytes_ = is_second ? 1 : kRgbBytes[format.element_size];
  for (u32 i = 0; i < 4; ++i) sources_[i] = format.selectors >> 2 * i & 3;
}

std::span<const std::byte> SurfacePlaneReader::bytes(u64 offset, u64 size) const {
  if (offset + size > memory_.size()) throw std::runtime_error("the display pipe reads what is not there");
  return memory_.subspan(offset, size);
}

u64 SurfacePlaneReader::tiled_pixel_offset(u32 x, u32 y) const {
  constexpr u32 kRows = 8;
  if (headers_.empty()) throw std::runtime_error("the display pipe reads headers that do not exist");
  const u64 across = layout_.bytes_per_row / layout_.header_bytes,
            count = headers_.size() / layout_.header_bytes, bytes = memory_.size() / count,
            width = bytes / kRows / element_bytes_;
  return (y / kRows * across + x / width) * bytes + (y % kRows * width + x % width) * element_bytes_;
}

u64 SurfacePlaneReader::pixel_offset(u32 x, u32 y) const {
  if (format_.tiling == kRowMajorTilesLayout) return tiled_pixel_offset(x, y);
  if (format_.tiling < kTwiddledLayout) return u64{y} * layout_.bytes_per_row + u64{x} * element_bytes_;
  if (format_.tiling == kTwiddledLayout)
    return twiddled_index(x, y, layout_.width_bits, layout_.height_bits) * element_bytes_;
  const u32 bits = static_cast<u32>(std::bit_width(kTileBytes / element_bytes_ - 1)), width_bits = bits / 2,
            height_bits = bits - width_bits;
  // In a tiled surface, `bytes_per_row` is the size of a row of tiles.
  const u64 tile = u64{y >> height_bits} * layout_.bytes_per_row + u64{x >> width_bits} * kTileBytes;
  return tile + twiddled_index(x, y, width_bits, height_bits) * element_bytes_;
}

Pixel SurfacePlaneReader::read(u32 x, u32 y) const {
  if (format_.is_rgb) return read_rgb(pixel_offset(x, y));
  const u64 row = u64{y} * layout_.bytes_per_row;
  const bool is_mixed =
      format_.definition == k422 && !format_.has_two_planes;  // luma and colour differences alternate
  const u32 x2 = 2 * x;
  if (!is_second_) return {{component(row, is_mixed ? x2 : x), 0, 0}, 1};
  if (is_mixed) return {{0, component(row, 2 * x2 + 1), component(row, 2 * x2 + 3)}, 1};
  return {{0, component(row, x2), component(row, x2 + 1)}, 1};
}

Pixel SurfacePlaneReader::read_rgb(u64 offset) const {
  const auto element = bytes(offset, element_bytes_);
  u64 word = 0;
  std::memcpy(&word, element.data(), element.size());
  if (is_second_) return {{}, static_cast<float>(word) / 255};
  std::array<float, 4> parts{};
  const auto part = [&](u32 shift, u32 bits) {
    const u32 max = (1u << bits) - 1;
    return static_cast<float>(word >> shift & max) / static_cast<float>(max);
  };
  switch (format_.element_size << 2 | format_.definition) {
    case k565: parts = {part(0, 5), part(5, 6), part(11, 5), 1}; break;
    case k10Bits:
    case k10BitsAndAlpha: parts = {part(0, 10), part(10, 10), part(20, 10), 1}; break;
    case k8Bits:
      for (u32 i = 0; i < 4; ++i) parts[i] = part(8 * i, 8);
      break;
    case k16Bits:
      for (u32 i = 0; i < 4; ++i) parts[i] = part(16 * i, 16);
      break;
    case kHalfFloats:
      for (u32 i = 0; i < 4; ++i) parts[i] = half_to_float(word >> 16 * i & 0xFFFF);
      break;
    default: throw std::runtime_error("the display pipe does not know this format");
  }
  return {{parts[sources_[2]], parts[sources_[1]], parts[sources_[0]]}, parts[sources_[3]]};
}

// Returns a component as a number from 0 to 1. Some components are stored in 16 bits although they have fewer. They are
// in the upper bits.
float SurfacePlaneReader::component(u64 row, u64 index) const {
  constexpr u32 kBits[] = {8, 10, 0, 12};
  const u32 size = kBits[format_.element_size];
  const u32 container = size == 8 || format_.is_tight ? size : 16;
  const u64 bit = index * container;
  u32 word = 0;
  const auto found = bytes(row + bit / 8, (bit % 8 + container + 7) / 8);
  std::memcpy(&word, found.data(), found.size());
  const u32 value = word >> bit % 8 & ((1u << container) - 1);
  return static_cast<float>(value) / static_cast<float>(1u << container);
}

}  // namespace soc
