// Updates only a part of the panel: the layer pipe reads the necessary part of its source.
#include <cmath>

#include "display/blocks/layer/layer_pipe.h"

namespace GXV {
namespace {
using CropOrigin = HalfwordPairRegister<0x50190>;
using CropSize = HalfwordPairRegister<0x50198>;
using LayerOriginInRegion = HalfwordPairRegister<0x501A0>;
using LayerSizeInRegion = HalfwordPairRegister<0x501A4>;
// Position in the source with 16 fractional bits; used for both planes.
using SourceStartX = WordRegister<0x501A8>;
using SourceStartY = WordRegister<0x501B0>;

struct PixelSpan {
  s32 start, end;
  u32 size() const { return end > start ? static_cast<u32>(end - start) : 0; }
};
PixelSpan intersection(const PixelSpan& a, const PixelSpan& b) {
  return {std::max(a.start, b.start), std::min(a.end, b.end)};
}
PixelSpan make_span(s32 start, u32 size) { return {start, start + static_cast<s32>(size)}; }

// Returns the part of the source that is needed for a part of the destination, including the neighbouring elements that
// the scaler reads.
PixelSpan source_span(const PixelSpan& part, const PixelSpan& source, const PixelSpan& destination, u32 step,
                      bool is_unscaled) {
  if (is_unscaled) {
    const s32 distance = source.start - destination.start;
    return intersection({part.start + distance, part.end + distance}, source);
  }
  constexpr float kReach = 4, kRounding = 0.515625f;
  const float scale = static_cast<float>(step) * 0x1p-20f;
  const auto place = [&](s32 at) { return static_cast<float>(at - destination.start) * scale + kRounding; };
  return intersection({source.start + static_cast<s32>(std::floor(place(part.start) - kReach)),
                       source.start + static_cast<s32>(std::floor(place(part.end - 1) + kReach)) + 1},
                      source);
}
}  // namespace

GXVStatus UPBlock_GenPipe_v2::program_active_region(const ActiveRegion& region) {
  const ActiveRegion::Plane& plane = region.planes[registers_.base != 0];
  if (!plane.is_shown) return GXV_OK;
  const Rectangle &whole = region.margin, &source = plane.source, &destination = plane.destination;
  const PixelSpan across = make_span(destination.x, destination.width),
                  down = make_span(destination.y, destination.height);
  const PixelSpan columns = intersection(make_span(whole.x, whole.width), across),
                  rows = intersection(make_span(whole.y, whole.height), down);
  const PixelSpan from_columns =
      source_span(columns, make_span(source.x, source.width), across, plane.step_across, plane.is_unscaled);
  const PixelSpan from_rows =
      source_span(rows, make_span(source.y, source.height), down, plane.step_down, plane.is_unscaled);
  const auto start = [](const PixelSpan& part, const PixelSpan& all, u32 step) {
    return static_cast<u32>(u64{step} * static_cast<u32>(part.start - all.start) >> 4);
  };
  for (u32 i = 0; i < 2; ++i) {
    registers_.write(CropOrigin(from_columns.start, from_rows.start), i);
    registers_.write(CropSize(from_columns.size(), from_rows.size()), i);
    registers_.write(SourceStartX{start(columns, across, plane.step_across)}, i);
    registers_.write(SourceStartY{start(rows, down, plane.step_down)}, i);
  }
  registers_.write(LayerOriginInRegion(columns.start - whole.x, rows.start - whole.y));
  registers_.write(LayerSizeInRegion(columns.size(), rows.size()));
  return GXV_OK;
}

}  // namespace GXV
