#include "display/surfaces/active_region.h"

#include <cmath>

namespace GXV {
namespace {
struct Span {
  s32 start, end;  // `end` is exclusive
};
Span horizontal_span(const Rectangle& area) { return {area.x, area.x + static_cast<s32>(area.width)}; }
Span vertical_span(const Rectangle& area) { return {area.y, area.y + static_cast<s32>(area.height)}; }
Rectangle make_rectangle(const Span& columns, const Span& rows) {
  const auto size = [](const Span& span) { return static_cast<u32>(std::max(span.end - span.start, 0)); };
  return {columns.start, rows.start, size(columns), size(rows)};
}

constexpr s32 round_down(s32 value, s32 step) { return value & -step; }
constexpr s32 round_up(s32 value, s32 step) { return round_down(value + step - 1, step); }

// Returns the number of source pixels for each displayed pixel, with 20 fractional bits.
constexpr u32 scaling_step(u32 source, u32 destination) {
  return static_cast<u32>(((u64{source} << 21) / destination + 1) / 2) & ~15u;
}

// Returns all displayed positions whose value changes if the scaler's input changes in the range `changed`.
Span affected_output(const Span& changed, const Span& source, const Span& destination, u32 step) {
  constexpr float kReach = 4, kRounding = 0.515625f;
  const float scale = static_cast<float>(step) * 0x1p-20f;
  const auto start = static_cast<float>(changed.start - source.start) - kReach - kRounding;
  const auto end = static_cast<float>(changed.end - source.start) + kReach - kRounding;
  return {destination.start + static_cast<s32>(std::ceil(std::max(start, 0.0f) / scale)),
          std::min(destination.start + static_cast<s32>(end / scale) + 1, destination.end)};
}

// Extends a span to multiples of `step`, but not beyond the end of the layer.
Span align_span(const Span& span, const Span& bounds, s32 step) {
  return {round_down(span.start, step), std::min(round_up(span.end, step), bounds.end)};
}

// Number of pixels that the filters after the blender need around the changed region.
constexpr s32 kFilterMargin = 3;

Span add_margin(const Span& span, const Span& bounds, s32 step) {
  return {std::max(round_down(span.start - kFilterMargin, step), 0),
          std::min(round_down(span.end + kFilterMargin + step - 1, step), bounds.end)};
}
}  // namespace

std::optional<ActiveRegion> find_active_region(const SwapRequest& request, const LayerCrossbar& crossbar) {
  if (!request.swap.has_active_region || crossbar.is_passthrough()) return {};
  u32 changed = 0;
  for (u32 i = 0; i < kSwapLayerCount; ++i) changed += request.has_layer(i) && request.layers[i].surface;
  if (changed > 1) return {};
  ActiveRegion region{request, request.swap.active_region};
  for (u32 i = 0; i < crossbar.planes.size(); ++i) {
    const PlaneInput& input = crossbar.planes[i];
    if (input.has_new_layout) return {};
    if (!input.layer) continue;
    const Rectangle &source = input.layer->source, &destination = input.layer->destination;
    if (!input.is_rgb || input.layer->rotation) return {};
    region.planes[i] = {.source = source,
                        .destination = destination,
                        .step_across = scaling_step(source.width, destination.width),
                        .step_down = scaling_step(source.height, destination.height),
                        .is_unscaled = input.is_unscaled,
                        .is_shown = true};
    if (input.is_new) region.selected = i;
  }
  region.requested = intersection(region.requested, region.planes[region.selected].source);
  if (region.requested.is_empty()) return {};
  return region;
}

bool map_active_region_to_panel(ActiveRegion& region) {
  const ActiveRegion::Plane& plane = region.planes[region.selected];
  const Rectangle &source = plane.source, &destination = plane.destination, &requested = region.requested;
  const Span columns = horizontal_span(destination), rows = vertical_span(destination);
  const s32 right = destination.x - source.x, below = destination.y - source.y;
  Span x{requested.x + right, horizontal_span(requested).end + right},
      y{requested.y + below, vertical_span(requested).end + below};
  if (!plane.is_unscaled) {
    x = affected_output(horizontal_span(requested), horizontal_span(source), columns, plane.step_across);
    y = affected_output(vertical_span(requested), vertical_span(source), rows, plane.step_down);
  }
  if (region.has_filter_margin) {
    x = add_margin(x, columns, 1);
    y = add_margin(y, rows, 1);
  }
  x = align_span(x, columns, region.is_aligned_to_four ? 4 : 2);
  y = align_span(y, rows, region.is_aligned_to_four ? 4 : 1);
  region.mapped = make_rectangle(x, y);
  x = align_span(x, columns, 1 << region.alignment_shift);
  y = align_span(y, rows, 1 << region.alignment_shift);
  region.aligned = make_rectangle(x, y);
  if (region.has_filter_margin) {
    x = add_margin(x, columns, 2);
    y = add_margin(y, rows, 1);
  }
  region.margin = make_rectangle(x, y);
  return std::ranges::all_of(region.planes, [&](const ActiveRegion::Plane& each) {
    return !each.is_shown || !intersection(each.destination, region.mapped).is_empty();
  });
}

}  // namespace GXV
