// What the pipe cannot show is refused when it is submitted.
#include "display/library/log.h"
#include "display/pipeline/pipe.h"

namespace GXV {
namespace {
constexpr u32 kRowAlignment = 64, kSmallest = 32, kWidest = 576, kMostPixels = kWidest * 4096;

bool verify_surface(const Surface& surface) {
  const u32 format = __builtin_bswap32(surface.format);
  if (surface.is_tiled) {
    log_error("GXV verify_surfaces: No tiled surface support.");
  } else if (!getPixelFormatDescriptor(surface.format)) {
    log_error("GXV verify_surfaces: No support for format %.4s", reinterpret_cast<const char*>(&format));
  } else if ((surface.bytes_per_row | surface.offset) % kRowAlignment) {
    log_error("GXV verify_surfaces: rows of %u bytes at %u are not aligned to %u bytes",
              +surface.bytes_per_row, +surface.offset, kRowAlignment);
  } else if (surface.size < u64{surface.bytes_per_row} * surface.height) {
    log_error("GXV verify_surfaces: Plane size (%u) does not cover %u rows of %u bytes", +surface.size,
              +surface.height, +surface.bytes_per_row);
  } else if (surface.width < kSmallest || surface.height < kSmallest) {
    log_error("GXV verify_surfaces: plane requires a minimum of %ux%u for the source buffer", kSmallest,
              kSmallest);
  } else {
    return true;
  }
  return false;
}

bool verify_source_dimensions(const Rectangle& source) {
  if (source.width <= kWidest && u64{source.width} * source.height <= kMostPixels) return true;
  log_error("GXV verify_source_dimensions: %ux%u has exceeded max supported input dimensions", +source.width,
            +source.height);
  return false;
}

bool verify_scaling(const Rectangle& source, const Rectangle& destination) {
  constexpr u32 kMost = 4;  // in both directions
  const auto is_possible = [](u64 from, u64 to) { return from <= kMost * to && to <= kMost * from; };
  if (is_possible(source.width, destination.width) && is_possible(source.height, destination.height))
    return true;
  log_error("GXV verify_scaling: (%ux%u) -> (%ux%u) illegal scaling requested", +source.width, +source.height,
            +destination.width, +destination.height);
  return false;
}
}  // namespace

bool UPPipe::verify_surfaces(const SwapRequest& request) {
  u32 shown = 0;
  for (const Layer& layer : request.layers) {
    if (!layer.is_shown()) continue;
    ++shown;
    if (!verify_surface(*layer.surface) || !verify_source_dimensions(layer.source) ||
        !verify_scaling(layer.source, layer.destination))
      return false;
  }
  if (shown > kPlanes) {
    log_error("GXV verify_active_surface_count: cannot blend more than %u layers", kPlanes);
    return false;
  }
  for (UPBlock* const block : blocks_)
    if (!block->verify_swap(request)) return false;
  return true;
}

}  // namespace GXV
