#include "host/display/painter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "host/text.h"

namespace host {
namespace {
enum ColourChannel : u8 { kRed, kGreen, kBlue, kAlpha, kLuma, kBlueDifference, kRedDifference };
struct Component {
  ColourChannel channel;
  u8 shift, bits;
  u8 right = 0;  // number of the pixel that the component belongs to, if the element contains several pixels
};
struct PlaneElement {  // the smallest unit of a plane; it contains one or more pixels
  u8 plane, bits;
  u8 width = 1, height = 1;  // size in pixels
  std::vector<Component> components;
};
enum ComponentRange : u8 { kFullRange, kStudioRange, kHalfFloatRange };
struct PixelFormat {
  u32 code;
  ComponentRange range;
  std::vector<PlaneElement> elements;
};

constexpr ColourChannel Y = kLuma, Cb = kBlueDifference, Cr = kRedDifference;

PixelFormat luma_chroma_format(u32 code, ComponentRange range, u8 bits, u8 container, u8 chroma_width,
                               u8 chroma_height) {
  const u8 unused = container - bits;
  return {code,
          range,
          {{0, container, 1, 1, {{Y, unused, bits}}},
           {1,
            u8(2 * container),
            chroma_width,
            chroma_height,
            {{Cb, unused, bits}, {Cr, u8(container + unused), bits}}}}};
}

const std::vector<PixelFormat> kPixelFormats = {
    {'BGRA', kFullRange, {{0, 32, 1, 1, {{kBlue, 0, 8}, {kGreen, 8, 8}, {kRed, 16, 8}, {kAlpha, 24, 8}}}}},
    {'RGBA', kFullRange, {{0, 32, 1, 1, {{kRed, 0, 8}, {kGreen, 8, 8}, {kBlue, 16, 8}, {kAlpha, 24, 8}}}}},
    {'L565', kFullRange, {{0, 16, 1, 1, {{kBlue, 0, 5}, {kGreen, 5, 6}, {kRed, 11, 5}}}}},
    {'w30r', kFullRange, {{0, 32, 1, 1, {{kBlue, 0, 10}, {kGreen, 10, 10}, {kRed, 20, 10}}}}},
    {'b3a8',
     kFullRange,
     {{0, 32, 1, 1, {{kBlue, 0, 10}, {kGreen, 10, 10}, {kRed, 20, 10}}}, {1, 8, 1, 1, {{kAlpha, 0, 8}}}}},
    {'k62c',
     kFullRange,
     {{0, 64, 1, 1, {{kBlue, 0, 16}, {kGreen, 16, 16}, {kRed, 32, 16}, {kAlpha, 48, 16}}}}},
    {'RGhA',
     kHalfFloatRange,
     {{0, 64, 1, 1, {{kRed, 0, 16}, {kGreen, 16, 16}, {kBlue, 32, 16}, {kAlpha, 48, 16}}}}},
    {'yuvs', kStudioRange, {{0, 32, 2, 1, {{Y, 0, 8}, {Cb, 8, 8}, {Y, 16, 8, 1}, {Cr, 24, 8}}}}},
    luma_chroma_format('420v', kStudioRange, 8, 8, 2, 2),
    luma_chroma_format('420f', kFullRange, 8, 8, 2, 2),
    luma_chroma_format('422v', kStudioRange, 8, 8, 2, 1),
    luma_chroma_format('444v', kStudioRange, 8, 8, 1, 1),
    luma_chroma_format('444f', kFullRange, 8, 8, 1, 1),
    luma_chroma_format('x420', kStudioRange, 10, 16, 2, 2),
    luma_chroma_format('xf44', kFullRange, 10, 16, 1, 1),
    luma_chroma_format('tv22', kStudioRange, 12, 16, 2, 1),
    luma_chroma_format('p420', kStudioRange, 10, 10, 2, 2),
    luma_chroma_format('ypv4', kStudioRange, 12, 12, 1, 1),
};

const PixelFormat& find_pixel_format(u32 code) {
  const auto found = std::ranges::find(kPixelFormats, code, &PixelFormat::code);
  if (found == kPixelFormats.end())
    throw std::runtime_error("the painter does not support the pixel format " + unpack_characters(code, 4));
  return *found;
}

// Returns a component of the colour: from -0.5 to 0.5 for colour differences, otherwise from 0 to 1.
float component_value(ColourChannel channel, const Colour& colour, u8 matrix) {
  const auto& [red, green, blue, alpha] = colour;
  if (channel < kLuma) return std::array{red, green, blue, alpha}[channel];
  float of_red = 0.299f, of_blue = 0.114f;
  if (matrix == Canvas::kRec709Matrix) {
    of_red = 0.2126f;
    of_blue = 0.0722f;
  } else if (matrix == Canvas::kRec2020Matrix) {
    of_red = 0.2627f;
    of_blue = 0.0593f;
  }
  const float luma = of_red * red + (1 - of_red - of_blue) * green + of_blue * blue;
  if (channel == Y) return luma;
  return channel == Cb ? (blue - luma) / 2 / (1 - of_blue) : (red - luma) / 2 / (1 - of_red);
}

// Formats with more than 8 bits can store values brighter than white, unless the colours are in the panel's colour
// space.
bool can_exceed_white(const Canvas& canvas) {
  return canvas.colour_space != Canvas::kPanelColourSpace &&
         (canvas.format == 'w30r' || canvas.format == 'k62c' || canvas.format == 'b3a8');
}

u64 encode_component(const Component& component, ComponentRange range, float value, bool can_exceed_white) {
  const auto& [channel, shift, bits, right] = component;
  if (range == kHalfFloatRange) return std::bit_cast<u16>(static_cast<_Float16>(value));
  const float max = static_cast<float>((1u << bits) - 1), step = static_cast<float>(1u << bits) / 256;
  float code = value * max;
  if (range == kStudioRange) code = (channel == Y ? 16 + 219 * value : 128 + 224 * value) * step;
  if (range == kFullRange && channel > Y) code += 128 * step;
  if (can_exceed_white && (channel < kAlpha || bits == 16)) code = (384 + 510 * value) / 1023 * max;
  return static_cast<u64>(std::clamp(code + 0.5f, 0.0f, max));
}

u64 twiddled_index(u32 x, u32 y, u32 width_bits, u32 height_bits) {
  u64 place = 0;
  for (u32 bit = 0, to = 0; bit < 32; ++bit) {
    if (bit < width_bits) place |= u64{x >> bit & 1} << to++;
    if (bit < height_bits) place |= u64{y >> bit & 1} << to++;
  }
  return place;
}

// Returns the offset of an element in its plane, in bits.
u64 element_bit_offset(const SurfacePlane& plane, u32 element_bits, u32 x, u32 y) {
  if (plane.tiling == SurfacePlane::kLinear) return 8 * u64{y} * plane.bytes_per_row + u64{x} * element_bits;
  if (plane.tiling == SurfacePlane::kCompressed) {
    constexpr u32 kSide = 8;
    const u32 tile = y / kSide * (plane.width / kSide) + x / kSide, pixel = y % kSide * kSide + x % kSide;
    return (u64{tile} * kSide * kSide + pixel) * element_bits;
  }
  const auto power = [](u32 size) { return static_cast<u32>(std::bit_width(size - 1)); };
  if (plane.tiling == SurfacePlane::kTwiddled)
    return twiddled_index(x, y, power(plane.width), power(plane.height)) * element_bits;
  constexpr u32 kTileBits = 16384 * 8;
  const u32 elements = power(kTileBits / element_bits), across = elements / 2, down = elements - across;
  const u64 row_of_tiles = 8 * u64{plane.bytes_per_row} << down;
  return (y >> down) * row_of_tiles + u64{x >> across} * kTileBits +
         twiddled_index(x, y, across, down) * element_bits;
}

SurfacePlane create_plane(const Canvas& canvas, const PlaneElement& element) {
  constexpr u32 kAlignment = 128;
  const u32 width = canvas.width / element.width, height = canvas.height / element.height;
  const bool is_linear = canvas.tiling == SurfacePlane::kLinear;
  const u32 row = (width * element.bits + 7) / 8, rows = is_linear ? height : std::bit_ceil(height);
  const u32 bytes_per_row = is_linear ? (row + kAlignment - 1) / kAlignment * kAlignment : std::bit_ceil(row);
  return {.width = element.width == 2 && element.components.size() == 4 ? canvas.width : width,
          .height = height,
          .bytes_per_row = bytes_per_row,
          .size = bytes_per_row * rows,
          .bytes_per_element = static_cast<u16>((element.bits + 7) / 8),
          .tiling = canvas.tiling};
}

// Arranges the plane in tiles that are stored uncompressed, which is marked by headers of 0. All headers precede all
// tiles.
SurfaceCompression compress(SurfacePlane& plane) {
  // Width of a tile in pixels and size of its header in bytes: for surfaces that are compressed row by row, and for
  // those that the GPU has compressed.
  constexpr u32 kSide = 8, kHeader = 8;
  constexpr u32 kGpuSide = 16, kGpuHeader = 2;
  const bool has_rows = plane.tiling == SurfacePlane::kCompressed;
  const u32 side = has_rows ? kSide : kGpuSide, header = has_rows ? kHeader : kGpuHeader;
  const u32 across = plane.width / side, down = plane.height / side, headers = across * down * header;
  const SurfaceCompression record{
      .tile_width = side,
      .tile_height = side,
      .header_offset = plane.offset,
      .data_offset = plane.offset + headers,
      .header_bytes = static_cast<u16>(header),
      .tiles_across = across,
      .tiles_down = down,
      .header_row = across * header,
      .kind = has_rows ? SurfaceCompression::kLinear : SurfaceCompression::kGpu,
  };
  plane.size += headers;
  return record;
}
}  // namespace

Surface paint(DisplayDriver& driver, const Canvas& canvas, const PixelFunction& painting) {
  const PixelFormat& format = find_pixel_format(canvas.format);
  Surface surface = driver.allocate(canvas.width, canvas.height);
  HostSurface& description = surface.description;
  description.format = canvas.format;
  description.colour_space = canvas.colour_space;
  description.transfer_function = canvas.transfer_function;
  description.matrix_code = canvas.matrix;
  description.plane_count = static_cast<u32>(format.elements.size());
  description.has_planes = 1;
  u32 size = 0;
  for (u32 i = 0; i < format.elements.size(); ++i) {
    description.planes[i] = create_plane(canvas, format.elements[i]);
    description.planes[i].offset = size;
    if (canvas.is_compressed) {
      description.compression[i] = compress(description.planes[i]);
      description.has_compression = 1;
    }
    size += description.planes[i].size;
  }
  description.bytes_per_row = description.planes[0].bytes_per_row;
  description.size = size;
  surface.memory = driver.session.memory.allocate(size);
  for (const PlaneElement& element : format.elements) {
    const SurfacePlane& plane = description.planes[element.plane];
    const u32 start =
        canvas.is_compressed ? +description.compression[element.plane].data_offset : +plane.offset;
    for (u32 y = 0; y < canvas.height; y += element.height)
      for (u32 x = 0; x < canvas.width; x += element.width) {
        u64 word = 0;
        for (const Component& component : element.components)
          word |= encode_component(
                      component, format.range,
                      component_value(component.channel, painting(x + component.right, y), canvas.matrix),
                      can_exceed_white(canvas))
                  << component.shift;
        const u64 place = element_bit_offset(plane, element.bits, x / element.width, y / element.height);
        for (u64 bit = 0; bit < element.bits; bit += 8 - (place + bit) % 8) {
          const u64 at = place + bit;
          surface.memory.at<u8>(start + at / 8) |= static_cast<u8>(word >> bit << at % 8);
        }
      }
  }
  return surface;
}

}  // namespace host
