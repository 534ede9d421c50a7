// What the pipe cannot show is refused when it is submitted.
#include <algorithm>

#include "display/library/log.h"
#include "display/pipeline/pipe.h"
#include "display/pipeline/scaling.h"
#include "display/pipeline/surface_layout.h"

namespace GXV {
namespace {
constexpr u32 kSmallest = 32, kLargest = 65535, kWidest = 576, kHighest = 4096,
              kMostPixels = kWidest * kHighest;
constexpr u32 kLargestCompressed = 0x200'0000;
constexpr u32 kRowAlignment = 64, kPackedAlignment = 128;

struct FormatName {
  explicit FormatName(u32 format)
      : text{char(format >> 24), char(format >> 16), char(format >> 8), char(format), 0} {}
  char text[5];
};

bool is_turned(const Layer& layer) { return layer.rotation == 1 || layer.rotation == 3; }

bool is_wide(const HostSurface& surface) {  // more than 32 bits for a pixel
  u64 bits = 0;
  for (u32 i = 0; i < std::min<u32>(surface.planes_in_use(), 8); ++i) {
    const SurfacePlane plane = surface.plane(i);
    bits += 8 * u64{plane.bytes_per_element} * plane.width * plane.height;
  }
  return bits > 32 * u64{surface.width} * surface.height;
}

bool verify_length(const Layer& layer) {  // along the lines as they are read
  if ((is_turned(layer) ? layer.source.height : layer.source.width) <= 4096) return true;
  log_error("%s: Non-linear format width limited to 4096 pixels \n", "verify_surfaces");
  return false;
}

bool verify_tiles(const Layer& layer, const PixelFormatDescriptor& format, u32 index) {
  const Surface& surface = *layer.surface;
  if (surface.planes_in_use() > 1 || !format.is_rgb()) {
    log_error("%s: No Twiddled/Tiled support for format %s\n", "verify_surfaces",
              FormatName(surface.format).text);
    return false;
  }
  if (!verify_kpw_surface(surface, index)) {
    log_error("%s: Error with the graphics surface \n", "verify_surfaces");
    return false;
  }
  return verify_length(layer);
}

bool verify_rows(const Layer& layer, const PixelFormatDescriptor& format, u32 index,
                 const SurfacePlane& plane) {
  const u8 compression = layer.surface->compression_kind(index);
  if (compression == SurfaceCompression::kGpu) {
    log_error("%s: Cant have kpw compression without                       tiled/twiddled format %s\n",
              "verify_surfaces", FormatName(layer.surface->format).text);
    return false;
  }
  if (is_turned(layer) && compression != SurfaceCompression::kLinear) {
    log_error("%s: Rotation not supported for linear mode \n", "verify_surfaces");
    return false;
  }
  if (compression == SurfaceCompression::kLinear && !verify_length(layer)) return false;
  if (plane.tiling != SurfacePlane::kLinear) return true;
  const bool is_packed =
      !format.is_rgb() && format.size == 12 && format.packing == PixelFormatDescriptor::tight;
  const u32 alignment = is_packed ? kPackedAlignment : kRowAlignment;
  if (plane.bytes_per_row % alignment)
    log_error("GXV %s, bytesPerRow for layer %d plane %d: %d is not aligned to %d bytes \n",
              "verify_surfaces", 0, index, +plane.bytes_per_row, alignment);
  else if (plane.offset % alignment)
    log_error("GXV %s, base address for layer %d plane %d is not aligned to %d bytes \n", "verify_surfaces",
              0, index, alignment);
  else if (plane.size < u64{plane.bytes_per_row} * plane.height)
    log_error(
        "GXV %s, Plane size (%d) allocated for layer %d plane %d does not cover "
        "bytesPerRow(%d)*planeHeight(%d) \n",
        "verify_surfaces", +plane.size, 0, index, +plane.bytes_per_row, +plane.height);
  else
    return true;
  return false;
}

bool verify_size(const Layer& layer, const SurfacePlane& plane) {
  if (plane.width > kLargest || plane.height > kLargest)
    log_error("GXV Vx10 %s: buffer w(%d) or h(%d) cannot exceed %d\n", "verify_surfaces", +plane.width,
              +plane.height, kLargest);
  else if (plane.width < kSmallest || plane.height < kSmallest)
    log_error("GXV %s: plane requires a minimum of %dx%d for the source buffer\n", "verify_surfaces",
              kSmallest, kSmallest);
  else if (plane.height < u64{layer.source.height} + layer.source.y)
    log_error("GXV %s: plane height (%d) is smaller than source rect height + y offset\n", "verify_surfaces",
              +plane.height);
  else
    return true;
  return false;
}

bool verify_surface(const Layer& layer) {
  const Surface& surface = *layer.surface;
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(surface.format);
  if (surface.is_tiled) {
    log_error("GXV %s: No tiled surface support.\n", "verify_surfaces");
    return false;
  }
  if (!format) {
    log_error("GXV %s: No support for format %s\n", "verify_surfaces", FormatName(surface.format).text);
    return false;
  }
  if (surface.compression_kind(0) && surface.plane(0).size > kLargestCompressed) return false;
  for (u32 i = 0; i < std::min<u32>(surface.planes_in_use(), std::size(surface.planes)); ++i) {
    const SurfacePlane plane = surface.plane(i);
    const bool is_tiled = plane.tiling == SurfacePlane::kTwiddled || plane.tiling == SurfacePlane::kTiled;
    if (is_tiled ? !verify_tiles(layer, *format, i) : !verify_rows(layer, *format, i, plane)) return false;
  }
  return verify_size(layer, surface.plane(0));
}

// A narrow source is widened, towards its upper left corner.
void widen(s32& start, u32& size) {
  if (size >= kSmallest) return;
  start = std::max(0, static_cast<s32>(start + size - kSmallest));
  size = kSmallest;
}

bool verify_source_dimensions(Layer& layer) {
  s32 x = layer.source.x, y = layer.source.y;
  u32 width = layer.source.width, height = layer.source.height;
  widen(x, width);
  widen(y, height);
  layer.source = {x, y, width, height};
  if (u64{width} + x > kLargest || u64{height} + y > kLargest) {
    log_error("GXV Vx10 %s: x (%d) + w (%d) or y (%d) + h (%d) cannot exceed %d\n", __func__, x, width, y,
              height, kLargest);
    return false;
  }
  if (width <= kWidest && u64{width} * height <= kMostPixels) return true;
  log_error(
      "GXV Vx10 %s: width(%d) or height(%d) or (width*height) has exceeded max supported input dimensions "
      "%dx%d\n",
      __func__, width, height, kWidest, kHighest);
  return false;
}

bool verify_active_regions(Layer& layer, bool may_be_wide) {
  constexpr u32 kFarthest = 16383;
  if (!layer.region_count) return true;
  const PixelFormatDescriptor& format = *getPixelFormatDescriptor(layer.surface->format);
  if (!format.is_rgb()) {
    log_error("GXV %s: active regions only supported for RGB surfaces.\n", __func__);
    return false;
  }
  if (!hasAlpha(&format)) {
    log_error("GXV %s: active regions only supported for surfaces with alpha.\n", __func__);
    return false;
  }
  const std::span regions(layer.regions.data(), layer.region_count);
  const ScaleOptimizer scaling =
      can_optimize_scaling(*layer.surface, layer.source, layer.destination, regions);
  const bool is_compressed = layer.surface->plane(0).tiling != SurfacePlane::kLinear ||
                             layer.surface->compression_kind(0) == SurfaceCompression::kLinear;
  const bool is_wide = may_be_wide && (scaling.is_unscaled || scaling.keeps_rows);
  const u32 widest = !is_wide ? kWidest : is_compressed ? 1728 : 5184;
  for (Rectangle& region : regions) {
    const auto [x, y, width, height] = region;
    if (static_cast<u32>(x) > kFarthest || static_cast<u32>(y) > kFarthest || width - 1 >= widest ||
        height - 1 >= kHighest) {
      log_error(
          "GXV %s: active region size violation\n .. should have max_x %d<%d, max_y %d<%d, min_w %d>%d, "
          "max_w %d<%d, "
          "min_h %d>%d, max_h %d<%d\n",
          __func__, x, kFarthest, y, kFarthest, width, 1, width, kWidest, height, 1, height, kHighest);
      return false;
    }
    region = common_part(region, layer.source);
  }
  return true;
}

bool verify_scaling(const Layer& layer) {
  constexpr float kMost = 4;  // in both directions
  const Rectangle &source = layer.source, &destination = layer.destination;
  if (source.is_empty() || destination.is_empty()) {
    log_error("GXV %s: error: null rectangle: src%s:%dx%d+%d,%d dst%s:%dx%d+%d,%d\n", __func__, "",
              +source.width, +source.height, +source.x, +source.y, "", +destination.width,
              +destination.height, +destination.x, +destination.y);
    return false;
  }
  const PixelFormatDescriptor& format = *getPixelFormatDescriptor(layer.surface->format);
  const auto whole = [](u32 size, u32 subsampling) {
    return subsampling < 2 ? size : size / subsampling * subsampling;
  };
  u32 width = source.width, height = source.height;
  u32 whole_width = whole(width, format.horizontal_subsampling),
      whole_height = whole(height, format.vertical_subsampling);
  if (is_turned(layer)) {
    std::swap(width, height);
    std::swap(whole_width, whole_height);
  }
  const auto ratio = [](u32 from, u32 to) { return static_cast<float>(from) / static_cast<float>(to); };
  if (ratio(width, destination.width) <= kMost && ratio(height, destination.height) <= kMost &&
      ratio(whole_width, destination.width) >= 1 / kMost &&
      ratio(whole_height, destination.height) >= 1 / kMost)
    return true;
  log_error("GXV %s: (%dx%d) -> (%dx%d) illegal scaling requested\n", __func__, width, height,
            +destination.width, +destination.height);
  return false;
}

// Video may only be made smaller as far as the pipe reads fast enough.
bool verify_downscaling(const Layer& layer, u32 widest) {
  const Rectangle &source = layer.source, &destination = layer.destination;
  const bool shrinks = source.width > destination.width || source.height > destination.height;
  if (getPixelFormatDescriptor(layer.surface->format)->is_rgb() || !shrinks || source.width <= widest)
    return true;
  log_error("%s: source video downscaling width %d exceeds %d\n", __func__, +source.width, widest);
  return false;
}

bool verify_passthrough(const Layer& layer) {
  if (layer.kind() != Layer::kPassthrough) return true;
  if (can_optimize_scaling(*layer.surface, layer.source, layer.destination, {}).is_unscaled) return true;
  log_error("%s: cannot scale passthrough formats\n", __func__);
  return false;
}
}  // namespace

bool UPPipe::verify_surfaces(SwapRequest& request) {
  u32 shown = 0, wide = 0;
  for (Layer& layer : request.layers) {
    if (!layer.surface) continue;
    if (layer.is_shown()) {
      ++shown;
      if (!verify_surface(layer) || !verify_passthrough(layer) ||
          !verify_downscaling(layer, widest_downscaled_))
        return false;
      wide += is_wide(*layer.surface);
      if (!skips_checks_ && (!verify_source_dimensions(layer) || !verify_active_regions(layer, true)))
        return false;
    }
    if (!getPixelFormatDescriptor(layer.surface->format) || !verify_scaling(layer)) return false;
  }
  if (shown > kPlanes) {
    log_error("GXV %s: cannot blend more than %d layers\n", "verify_active_surface_count", kPlanes);
    return false;
  }
  if (shown > 1 && wide && properties.get(RuntimeProperty::enableAOT)) {
    log_error("GXV %s: blending with buffers > 32bpp in AOT mode not allowed.", __func__);
    return false;
  }
  return std::ranges::all_of(blocks_, [&](UPBlock* block) { return block->verify_swap(request); });
}

}  // namespace GXV
