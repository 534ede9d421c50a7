#include "display/framebuffer/swap_trace.h"

#include "display/library/trace.h"

namespace GXV {
namespace {
// An event has space for four numbers of 32 bits.
constexpr u32 pack_u16_values(u32 low, u32 high) { return (low & 0xFFFF) | high << 16; }
u32 pack_position(const Rectangle& area) {
  return pack_u16_values(static_cast<u32>(area.x), static_cast<u32>(area.y));
}

// The first three layers that have a surface
struct TracedLayers {
  static constexpr u32 kMaxLayers = 3;

  void add(u32 index, const Layer& layer) {
    if (!layer.surface || count == kMaxLayers) return;
    layers[count++] = &layer;
    mask |= 1 << index;
  }
  u32 size(u32 i) const {
    return i < count ? pack_u16_values(layers[i]->surface->width, layers[i]->surface->height) : 0;
  }
  u32 format(u32 i) const { return i < count ? layers[i]->surface->format : 0; }
  u32 id(u32 i) const { return i < count ? layers[i]->surface->id : 0; }

  std::array<const Layer*, kMaxLayers> layers{};
  u32 count = 0, mask = 0;
};
}  // namespace

void trace_submission(const SwapRequest& request) {
  const GXVSwap& swap = request.swap;
  const u32 id = swap.swap_id;
  TracedLayers shown;
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (request.has_layer(i)) shown.add(i, request.layers[i]);
  trace(TraceCode::swap_description, id, +swap.presentation_time);
  trace(TraceCode::layer_sizes, id, shown.size(0), shown.size(1), shown.size(2));
  trace(TraceCode::layer_formats, id, shown.format(0), shown.format(1), +swap.intent);
  trace(TraceCode::swap_presentation_time, id, +swap.presentation_time);
  for (u32 i = 0; i < shown.count; ++i)
    trace(i ? TraceCode::further_layer_area : TraceCode::first_layer_area, id,
          pack_position(shown.layers[i]->source),
          pack_u16_values(shown.layers[i]->source.width, shown.layers[i]->source.height),
          pack_position(shown.layers[i]->destination));
}

void trace_completion(const SwapRequest& request, const DisplayedData& displayed) {
  const GXVSwap& swap = request.swap;
  const u32 id = swap.swap_id;
  TracedLayers shown;
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    shown.add(i, request.has_layer(i) ? request.layers[i] : displayed.layer(i));
  trace(TraceCode::shown_surfaces, id, pack_u16_values(shown.id(0), shown.id(1)), shown.format(0),
        shown.format(1));
  trace(TraceCode::completion_time, id, _ksq_timebase_now(), shown.mask);
  trace(TraceCode::host_timestamp_1, id, +swap.host_times[0]);
  trace(TraceCode::host_timestamp_2, id, +swap.host_times[1]);
}

}  // namespace GXV
