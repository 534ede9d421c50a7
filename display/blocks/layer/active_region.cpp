// Updates only a part of the panel: the layer pipe reads the necessary part of its source.
#include <cmath>

#include "display/blocks/layer/layer_pipe.h"

namespace GXV {
namespace {
using CropOrigin = PairRegister<0x50190>;
using CropSize = PairRegister<0x50198>;
using PlaceInRegion = PairRegister<0x501A0>;
using SizeInRegion = PairRegister<0x501A4>;
// Position in the source with 16 fractional bits; used for both planes.
using StartAcross = WordRegister<0x501A8>;
using StartDown = WordRegister<0x501B0>;

struct Span {
  s32 start, end;
  u32 size() const { return end > start ? static_cast<u32>(end - start) : 0; }
};
Span common(const Span& a, const Span& b) { return {std::max(a.start, b.start), std::min(a.end, b.end)}; }
Span span_of(s32 start, u32 size) { return {start, start + static_cast<s32>(size)}; }

// Returns the part of the source that is needed for a part of the destination, including the neighbouring elements that
// the scaler reads.
Span source_of(const Span& part, const Span& source, const Span& destination, u32 step, bool is_unscaled) {
  if (is_unscaled) {
    const s32 distance = source.start - destination.start;
    return common({part.start + distance, part.end + distance}, source);
  }
  constexpr float kReach = 4, kRounding = 0.515625f;
  const float scale = static_cast<float>(step) * 0x1p-20f;
  const auto place = [&](s32 at) { return static_cast<float>(at - destination.start) * scale + kRounding; };
  return common({source.start + static_cast<s32>(std::floor(place(part.start) - kReach)),
                 source.start + static_cast<s32>(std::floor(place(part.end - 1) + kReach)) + 1},
                source);
}
}  // namespace

GXVStatus UPBlock_GenPipe_v2::program_active_region(const ActiveRegion& region) {
  const ActiveRegion::Plane& plane = region.planes[registers_.base != 0];
  if (!plane.is_shown) return GXV_OK;
  const Rectangle &whole = region.margin, &source = plane.source, &destination = plane.destination;
  const Span across = span_of(destination.x, destination.width),
             down = span_of(destination.y, destination.height);
  const Span columns = common(span_of(whole.x, whole.width), across),
             rows = common(span_of(whole.y, whole.height), down);
  const Span from_columns =
      source_of(columns, span_of(source.x, source.width), across, plane.step_across, plane.is_unscaled);
  const Span from_rows =
      source_of(rows, span_of(source.y, source.height), down, plane.step_down, plane.is_unscaled);
  const auto start = [](const Span& part, const Span& all, u32 step) {
    return static_cast<u32>(u64{step} * static_cast<u32>(part.start - all.start) >> 4);
  };
  for (u32 i = 0; i < 2; ++i) {
    registers_.write(CropOrigin(from_columns.start, from_rows.start), i);
    registers_.write(CropSize(from_columns.size(), from_rows.size()), i);
    registers_.write(StartAcross{start(columns, across, plane.step_across)}, i);
    registers_.write(StartDown{start(rows, down, plane.step_down)}, i);
  }
  registers_.write(PlaceInRegion(columns.start - whole.x, rows.start - whole.y));
  registers_.write(SizeInRegion(columns.size(), rows.size()));
  return GXV_OK;
}

}  // namespace GXV
