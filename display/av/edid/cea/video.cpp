/*
 * Turns the codes of a CEA video block into timing elements. Each usable code gives one element,
 * and a second one if the timing also has a fractional rate. The position of a code in the block
 * matters as much as its value, since both the preference and the YCbCr 4:2:0 map depend on it.
 */
#include "display/av/edid/cea/blocks.h"

namespace {
struct VideoCode {  // bit 7 marks native timings, but only for codes up to 64
  // 0x90 is code 16 and native. In 193 the lower seven bits are 65, which is too high for a native
  // mark, so the whole byte is the code.
  explicit VideoCode(u8 byte)
      : code((byte & 0x7F) < 65 ? byte & 0x7F : byte), is_native(code < 65 && byte & 0x80) {}
  static bool is_unused(u8 byte) { return byte == 0 || byte == 128 || byte >= 254; }

  // Must stay in front of is_native, whose initial value is computed from it.
  u32 code;
  bool is_native;
};
}  // namespace

void cea::processEDIDCEA3Video(PYXAVSink& sink, Data codes, bool only_ycbcr420,
                               const Ycbcr420Timings& ycbcr420) {
  constexpr u32 kMostPreferred = 2000;
  const SinkDescription& data = sink.data;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3Video", "Processing CEA v3 %sVideo Data Block (%sVDB)",
              only_ycbcr420 ? "YCbCr 4:2:0 " : "", only_ycbcr420 ? "Y420" : "");
  // Counts down with each preferred timing, so that earlier codes win.
  u32 priority = kMostPreferred;
  for (u32 i = 0; i < codes.size(); ++i) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3Video", "Processing CEA Short Video Descriptor %d", i);
    // Skipped codes still advance i, which keeps the later ones in step with the bits of the map.
    if (VideoCode::is_unused(codes[i])) continue;
    const auto [code, is_native] = VideoCode(codes[i]);
    const auto timing = PYXAVVideoTimingElement::initWithCEAShortID(code, false);
    if (!timing) continue;
    if (only_ycbcr420) {
      timing->setValidPixelEncodings(bit_mask({kEncoding420}));
    } else {
      if (is_native || i < data.native_timings || (data.cea_extensions == 1 && i == 0))
        timing->setPreferred(true, priority--);
      // An empty map applies to all codes. Otherwise code i has its own bit, lowest first: code 10
      // is bit 2 of byte 1. Codes beyond the end of the map stay as they are.
      if (ycbcr420.is_known && (ycbcr420.map.empty() || i / 8 < ycbcr420.map.size()))
        timing->setValidPixelEncoding(kEncoding420, ycbcr420.map.empty() || ycbcr420.map[i / 8] >> i % 8 & 1);
    }
    const char* halved_mark = "";
    if (timing->supports420()) halved_mark = only_ycbcr420 ? " (420 only)" : " (420 capable)";
    sink.addElement(timing);
    const bool is_slowed = timing->isFractionalRate();
    SINK_DETAIL(
        sink, kAvSinkElements, "processEDIDCEA3Video", "Added(%llu) %sCEA VIC %d timing for %dx%d@%d%s%s",
        static_cast<unsigned long long>(timing->id()), is_native ? "native " : "", code, timing->active(0),
        timing->active(1), timing->preciseSyncRate(1) >> 16, is_slowed ? " opt" : "", halved_mark);
    if (!is_slowed) continue;
    const auto twin = PYXAVVideoTimingElement::initWithCEAShortID(code, true);
    twin->setValidPixelEncodings(timing->validPixelEncodings());
    // With priority 0 the twin never determines the native size in publish_native_size.
    twin->setPreferred(timing->isPreferred(), 0);
    sink.addElement(twin);
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3Video",
                "Added(%llu) %sCEA VIC %d timing for %dx%d@%d nom%s",
                static_cast<unsigned long long>(twin->id()), is_native ? "native " : "", code,
                twin->active(0), twin->active(1), twin->preciseSyncRate(1) >> 16, halved_mark);
  }
}
