// Parses extension blocks of old monitors.
#include <algorithm>

#include "display/av/edid/edid.h"

// Reads the timings of an extension block: a list of descriptors and two lists of codes. Stops at the first list that
// does not fit in the block.
void process_timing_extension(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kMonitor = 1, kLastDescriptor = 104;
  SINK_DETAIL(sink, kAvSinkElements, "processEDID", "Processing VTB Extension");
  if (block[1] != 1) return;
  u32 descriptors = block[2];
  const u32 cvt_bytes = block[3] * 3u, standard_bytes = block[4] * 2u;
  const auto timings = block.subspan<5, 122>();
  u32 at = 0;
  for (; descriptors && at <= kLastDescriptor; --descriptors, at += EdidDescriptor::extent)
    processEDIDDetailed(sink, EdidDescriptor(timings.data() + at, EdidDescriptor::extent), kMonitor, false);
  if (descriptors || cvt_bytes > timings.size() - at) return;
  add_cvt_timings(sink, timings.subspan(at, cvt_bytes));
  at += cvt_bytes;
  if (standard_bytes <= timings.size() - at) add_standard_timings(sink, timings.subspan(at, standard_bytes));
}

void process_display_interface_extension(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kMegahertz = 1'000'000, kOther = 5;
  enum Interface : u8 { kDvi = 2, kDviDual = 3, kDviHighColour = 4, kDviConsumerElectronics = 5 };
  SINK_DETAIL(sink, kAvSinkElements, "processEDID", "Processing DI-EXT");
  SinkDescription& data = sink.data;
  u32 links = 1;
  switch (block[2]) {
    case kDviDual: data.is_dual_link = true; [[fallthrough]];
    case kDvi:
    case kDviHighColour:
    case kDviConsumerElectronics:
      data.sink_type = kAvDvi;
      links = data.is_dual_link ? 2 : 1;
      break;
    default: data.sink_type = kOther;
  }
  const u64 clock = u64{links} * (block[10] | block[11] << 8) * kMegahertz;
  data.limits.pixel_clock = static_cast<u32>(std::min(clock, u64{~0u}));
}
