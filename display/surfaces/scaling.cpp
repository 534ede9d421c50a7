#include "display/surfaces/scaling.h"

#include "display/library/four_cc_text.h"
#include "display/library/log.h"
#include "display/surfaces/pixel_format.h"

namespace GXV {

ScaleOptimizer can_optimize_scaling(const HostSurface& surface, const Rectangle& source,
                                    const Rectangle& destination, std::span<const Rectangle> regions,
                                    u32 forbidden) {
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(surface.format);
  if (!format) {
    log_error("%s: Unexpected pixel format '%.4s'\n", __func__, FourCcText(surface.format).text);
    return {};
  }
  const bool same_width = source.width == destination.width,
             same_height = source.height == destination.height;
  const bool is_same = same_width && same_height;
  const bool is_height_unscaled = same_height && format->vertical_subsampling < 2;
  const bool is_plain = is_height_unscaled && same_width && format->horizontal_subsampling < 2;
  bool is_whole = regions.size() <= 1;
  if (regions.size() == 1) {
    const Rectangle& region = regions[0];
    is_whole = region.x <= destination.x && region.y <= destination.y &&
               s64{destination.x} + destination.width <= s64{region.x} + region.width &&
               s64{destination.y} + destination.height <= s64{region.y} + region.height;
  }
  ScaleOptimizer found;
  found.is_unscaled = found.is_unscaled_2 =
      is_same && is_whole && (is_plain || format->packing == PixelFormatDescriptor::passthrough);
  found.is_height_unscaled = is_height_unscaled;
  found.are_planes_unscaled = is_same && surface.plane_count > 1;
  found.word &= ~forbidden;

  ScaleOptimizer best;
  if (found.is_unscaled)
    best.is_unscaled = 1;
  else if (found.is_unscaled_2)
    best.is_unscaled_2 = 1;
  else
    best.word = found.word;
  return best;
}

}  // namespace GXV
