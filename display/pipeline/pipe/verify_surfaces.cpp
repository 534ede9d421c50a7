// Checks submitted swaps, and refuses those that the pipe can't show.
#include <algorithm>

#include "display/library/log.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/surfaces/scaling.h"
#include "display/surfaces/surface_checks.h"

namespace GXV {
namespace {
constexpr u32 kMinSourceSize = 32, kMaxCoordinate = 65535;

// Widens a source rectangle that is too small for the hardware, towards the upper left corner.
void widen_to_min_size(s32& start, u32& size) {
  if (size >= kMinSourceSize) return;
  start = std::max(0, static_cast<s32>(start + size - kMinSourceSize));
  size = kMinSourceSize;
}

bool verify_source_dimensions(Layer& layer) {
  s32 x = layer.source.x, y = layer.source.y;
  u32 width = layer.source.width, height = layer.source.height;
  widen_to_min_size(x, width);
  widen_to_min_size(y, height);
  layer.source = {x, y, width, height};
  if (u64{width} + x > kMaxCoordinate || u64{height} + y > kMaxCoordinate) {
    log_error("GXV Vx10 %s: x (%d) + w (%d) or y (%d) + h (%d) cannot exceed %d\n", __func__, x, width, y,
              height, kMaxCoordinate);
    return false;
  }
  if (width <= kMaxSourceWidth && u64{width} * height <= kMaxSourcePixels) return true;
  log_error(
      "GXV Vx10 %s: width(%d) or height(%d) or (width*height) has exceeded max supported input dimensions "
      "%dx%d\n",
      __func__, width, height, kMaxSourceWidth, kMaxSourceHeight);
  return false;
}

bool verify_active_regions(Layer& layer, bool may_be_wide, u32 forbidden_shortcuts) {
  constexpr s32 kFarthest = 16383;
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
      can_optimize_scaling(*layer.surface, layer.source, layer.destination, regions, forbidden_shortcuts);
  const HostSurface& surface = *layer.surface;
  const auto is_compressed_plane = [&](u32 index) {
    const u8 tiling = surface.plane(index).tiling;
    return tiling == SurfacePlane::kTwiddled || tiling == SurfacePlane::kTiled ||
           surface.compression_kind(index) == SurfaceCompression::kLinear;
  };
  const bool is_compressed = is_compressed_plane(0) || is_compressed_plane(1);
  const bool is_wide = may_be_wide && (scaling.is_unscaled || scaling.is_height_unscaled);
  u32 widest = kMaxSourceWidth;
  if (is_wide) widest = is_compressed ? 1728 : 5184;
  for (Rectangle& region : regions) {
    const auto [x, y, width, height] = region;
    if (x > kFarthest || y > kFarthest || width - 1 >= widest || height - 1 >= kMaxSourceHeight) {
      log_error(
          "GXV %s: active region size violation\n .. should have max_x %d<%d, max_y %d<%d, min_w %d>%d, "
          "max_w %d<%d, "
          "min_h %d>%d, max_h %d<%d\n",
          __func__, x, kFarthest, y, kFarthest, width, 1, width, kMaxSourceWidth, height, 1, height,
          kMaxSourceHeight);
      return false;
    }
    region = intersection(region, layer.source);
  }
  return true;
}

// Returns whether the layer's position and size fit into the hardware's fields, which have 16 bits each. Larger values
// would be cut off, and the layer would be shown at a wrong position.
bool verify_destination(const Layer& layer) {
  const auto fits = [](s32 start, u32 size) {
    return start == static_cast<s16>(start) && size <= kMaxCoordinate;
  };
  const auto& [x, y, width, height] = layer.destination;
  if (fits(x, width) && fits(y, height)) return true;
  log_error("GXV %s: destination %dx%d+%d,%d is out of reach\n", "verify_surfaces", +width, +height, +x, +y);
  return false;
}

bool verify_scaling(const Layer& layer) {
  constexpr float kMax = 4;  // largest scaling factor in each direction
  const Rectangle &source = layer.source, &destination = layer.destination;
  if (source.is_empty() || destination.is_empty()) {
    log_error("GXV %s: error: null rectangle: src%s:%dx%d+%d,%d dst%s:%dx%d+%d,%d\n", __func__, "",
              +source.width, +source.height, +source.x, +source.y, "", +destination.width,
              +destination.height, +destination.x, +destination.y);
    return false;
  }
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(layer.surface->format);
  if (!format) return false;  // not expected, because verify_surface() refuses unknown formats
  const auto whole = [](u32 size, u32 subsampling) {
    return subsampling < 2 ? size : size / subsampling * subsampling;
  };
  u32 width = source.width, height = source.height;
  u32 whole_width = whole(width, format->horizontal_subsampling),
      whole_height = whole(height, format->vertical_subsampling);
  if (has_swapped_axes(layer)) {
    std::swap(width, height);
    std::swap(whole_width, whole_height);
  }
  const auto ratio = [](u32 from, u32 to) { return static_cast<float>(from) / static_cast<float>(to); };
  if (ratio(width, destination.width) <= kMax && ratio(height, destination.height) <= kMax &&
      ratio(whole_width, destination.width) >= 1 / kMax &&
      ratio(whole_height, destination.height) >= 1 / kMax)
    return true;
  log_error("GXV %s: (%dx%d) -> (%dx%d) illegal scaling requested\n", __func__, width, height,
            +destination.width, +destination.height);
  return false;
}

// Returns whether the pipe can read the video fast enough while scaling it down. This limits the width of the source.
bool verify_downscaling(const Layer& layer, u32 widest) {
  const Rectangle &source = layer.source, &destination = layer.destination;
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(layer.surface->format);
  const bool shrinks = source.width > destination.width || source.height > destination.height;
  if ((format && format->is_rgb()) || !shrinks || source.width <= widest) return true;
  log_error("%s: source video downscaling width %d exceeds %d\n", "verify_downscaling", +source.width,
            widest);
  return false;
}

bool verify_passthrough(std::span<Layer* const> shown, u32 forbidden_shortcuts) {
  const auto found = std::ranges::find(shown, Layer::kPassthrough, &Layer::kind);
  if (found == shown.end()) return true;
  const Layer& layer = **found;
  const std::span regions(layer.regions.data(), layer.region_count);
  if (can_optimize_scaling(*layer.surface, layer.source, layer.destination, regions, forbidden_shortcuts)
          .is_unscaled)
    return true;
  log_error("%s: cannot scale passthrough formats\n", "verify_passthrough");
  return false;
}
}  // namespace

// Checks the layers of a swap, and widens source rectangles that are too small for the hardware. The request keeps the
// widened rectangles even if the swap is refused.
bool UPPipe::verify_surfaces(SwapRequest& request) {
  std::array<Layer*, kSwapLayerCount> places;
  u32 count = 0;
  for (Layer& layer : request.layers)
    if (layer.is_shown()) places[count++] = &layer;
  const std::span shown = std::span(places).first(count);
  const auto all_shown = [&](auto check) {
    return std::ranges::all_of(shown, [&](Layer* layer) { return check(*layer); });
  };
  if (!verify_passthrough(shown, forbidden_shortcuts_) || !all_shown([&](const Layer& layer) {
        return verify_downscaling(layer, clocks_.max_downscaled_width());
      }))
    return false;
  if (count > kPlaneCount) {
    log_error("GXV %s: cannot blend more than %d layers\n", "verify_active_surface_count", kPlaneCount);
    return false;
  }
  if (!all_shown([&](const Layer& layer) {
        return verify_surface(layer, static_cast<u32>(&layer - request.layers.data()));
      }))
    return false;
  if (count > 1 && properties.get(RuntimeProperty::enableAOT) &&
      !all_shown([](const Layer& layer) { return !has_pixels_over_32_bits(*layer.surface); })) {
    log_error("GXV %s: blending with buffers > 32bpp in AOT mode not allowed.", "verify_surfaces");
    return false;
  }
  if (!skips_checks_ && (!all_shown(verify_source_dimensions) || !all_shown([&](Layer& layer) {
        return verify_active_regions(layer, config_.default_bit9(), forbidden_shortcuts_);
      })))
    return false;
  return std::ranges::all_of(request.layers,
                             [](const Layer& layer) {
                               return !layer.surface || (verify_destination(layer) && verify_scaling(layer));
                             }) &&
         std::ranges::all_of(blocks_, [&](UPBlock* block) { return block->verify_swap(request); });
}

}  // namespace GXV
