#include "display/pipeline/sink_modes.h"

#include "display/av/elements/timing.h"
#include "display/av/link/colours.h"
#include "display/library/log.h"

namespace GXV {
namespace {
constexpr const char* kLogName = "videointerface_filter_modes";

template <typename Element, typename IsUsable>
Ref<ZLKArray> filter_usable(const ZLKArray& elements, const char* kind, IsUsable is_usable) {
  const auto chosen = ZLKArray::create();
  for (const auto& object : elements) {
    const auto* const element = _ZLKDynamicCast<Element>(object.get());
    if (!element) log_error("GXV %s: Could not cast object to %s element\n", kLogName, kind);
    if (element && is_usable(*element)) chosen->setObject(object);
  }
  return chosen;
}
}  // namespace

Ref<ZLKArray> usable_timings(const ZLKArray& timings, u32 widest, u32 highest) {
  const u64 largest = u64{widest} * highest;
  return filter_usable<PYXAVVideoTimingElement>(
      timings, "timing", [&](const PYXAVVideoTimingElement& timing) {
        const u32 width = timing.active(0), height = timing.active(1);
        if (width <= widest && u64{width} * height <= largest) return true;
        log_error("GXV removing mode: %d x %d, max width: %d max size: %d\n", width, height, widest,
                  static_cast<u32>(largest));
        return false;
      });
}

Ref<ZLKArray> usable_colours(const ZLKArray& colours) {
  constexpr u32 kEncodingsOfPipe =
      bit_mask({kEncodingRgb, kEncoding444, kEncodingDolbyHdmi, kEncoding422DisplayPort, kEncoding422Hdmi,
                kEncodingDolby422DisplayPort, kEncodingDolby422Hdmi});
  return filter_usable<PYXAVVideoColorElement>(colours, "color", [](const PYXAVVideoColorElement& colour) {
    return colour.pixelEncoding() < kEncodingCount && has_bit(kEncodingsOfPipe, colour.pixelEncoding());
  });
}

}  // namespace GXV
