#include "display/blocks/layer/format.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {
namespace {
using PixelFormat = PixelFormatDescriptor;

struct RgbFormatCodes {
  u32 size, layout;
  u8 element_size, definition;
};
constexpr RgbFormatCodes kRgbFormatCodes[] = {
    {2, PixelFormat::rgb565, 0, 2},        {4, PixelFormat::rgba8, 1, 1},  {4, PixelFormat::rgb10, 1, 0},
    {5, PixelFormat::rgb_and_alpha, 3, 0}, {8, PixelFormat::rgba16, 2, 0}, {8, PixelFormat::half_float, 2, 2},
};
constexpr const char* kLayoutNames[] = {"RGB565", "RGB10",  "RGBA8",  "RGBA16",    "RGB+A",
                                        "YCC444", "YCC422", "YCC420", "half float"};
constexpr u32 kDefaultComponentOrder = 0xE4;  // components in the order 0, 1, 2, 3

u32 component_selectors(const PixelFormat& format) {
  if (!format.selectors) return kDefaultComponentOrder;
  u32 packed = 0;
  for (u32 i = 0; i < 4; ++i) packed |= (format.selectors >> 8 * i & 3) << 2 * i;
  return packed;
}

void select_rgb_format(LayerFormat& word, const PixelFormat& format) {
  word.is_rgb = 3;
  const auto* const found = std::ranges::find_if(kRgbFormatCodes, [&](const RgbFormatCodes& element) {
    return element.size == format.size && element.layout == format.layout;
  });
  if (found == std::end(kRgbFormatCodes)) {
    log_error("GXV %s: Unexpected pix def (RGB/%d/%s).\n", "figure_pix_fmt", format.size,
              kLayoutNames[format.layout]);
    return;
  }
  word.element_size = found->element_size;
  word.definition = found->definition;
}

u32 ycc_element_size(u32 bits) {  // `bits` is the size of a component
  switch (bits) {
    case 8: return 0;
    case 10: return 1;
    default: return 3;
  }
}

void select_ycc_format(LayerFormat& word, const PixelFormat& format) {
  word.element_size = ycc_element_size(format.size);
  word.definition = format.layout - PixelFormat::ycc444;
  word.is_tight = format.packing == PixelFormat::tight;
  word.is_passthrough = format.packing == PixelFormat::passthrough;
}
}  // namespace

LayerFormat make_layer_format(const Layer& layer, const PixelFormatDescriptor& format) {
  const Surface& surface = *layer.surface;
  const u32 rotation = layer.rotation;
  LayerFormat word;
  word.tiling = surface.plane(0).tiling;
  word.is_turned = is_quarter_turn(rotation);
  word.is_mirrored = rotation == kRotated90 || rotation == kRotated180 || rotation == kMirrored;
  word.is_upside_down = rotation == kRotated90 || rotation == kRotated180 || rotation == kFlippedVertically;
  word.selectors = component_selectors(format);
  word.has_two_planes = surface.used_plane_count() > 1;
  word.is_compressed = surface.compression_kind(0) != SurfaceCompression::kNone;
  if (format.is_rgb())
    select_rgb_format(word, format);
  else
    select_ycc_format(word, format);
  return word;
}

}  // namespace GXV
