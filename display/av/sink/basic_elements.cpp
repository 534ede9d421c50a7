// The basic timings, colour modes and audio formats that every display is assumed to support.
#include "display/av/sink/sink.h"

namespace {
// Returns the position of a depth in `kBitsPerComponent`. A depth that is not in the table is
// treated as 8 bits.
u32 depth_index(u32 bits) {
  for (u32 i = 0; i < kDepthCount; ++i)
    if (kBitsPerComponent[i] == bits) return i;
  return kDepth8;
}
const char* virtual_element_log_prefix(bool is_virtual) { return is_virtual ? "virtual " : ""; }
}  // namespace

void PYXAVSink::enumerateBasicColorElements(u32 link_type, bool is_virtual) {
  constexpr ColourRecord kColours[] = {
      {8, kEncodingRgb, kRangeFull, kSRgb, kSdr, 0, {}},
      {8, kEncodingRgb, kRangeLimited, kSRgb, kSdr, 0, {}},
      {8, kEncoding444, kRangeLimited, kBt709, kSdr, 0, {}},
      {8, kEncoding420, kRangeLimited, kBt709, kSdr, 0, {}},
      {10, kEncoding420, kRangeLimited, kBt2020Ycc, kPq, 0, {}},
      {12, kEncoding422, kRangeLimited, kBt2020Ycc, kPq, 0, {}},
      {12, kEncoding422DisplayPort, kRangeLimited, kBt2020Ycc, kPq, 0, {}},
      {12, kEncoding422Hdmi, kRangeLimited, kBt2020Ycc, kPq, 0, {}},
  };
  // The first `kSure` entries, RGB with 8 bits, are virtual only if the caller asks for it. Later
  // entries are always virtual, so the order of the table matters.
  constexpr u32 kSure = 2, kMonitor = 1, kTelevision = 2;
  SINK_DETAIL(*this, kAvLifecycle, "enumerateBasicColorElements", "Setting basic %scolor elements for %s",
              virtual_element_log_prefix(is_virtual), PYXAV::link_type_name(link_type));
  for (u32 i = 0; i < std::size(kColours); ++i) {
    ColourRecord record = kColours[i];
    // Links other than DisplayPort and HDMI get only the two RGB entries. Tunnelled 4:2:2 depends
    // on the port, and the PQ entries need a display that accepts the InfoFrame for dynamic range.
    if ((record.encoding != kEncodingRgb && link_type != kAvDisplayPort && link_type != kAvHdmi) ||
        (record.encoding == kEncoding422Hdmi && !port.supportsHDMITunneling()) ||
        (record.transfer_function != kSdr && !isInfoFrameSupported(kDynamicRangeInfoFrameId)))
      continue;
    record.flags = isDSCSupportedForColor(record.encoding, depth_index(record.depth), kAvUpstream);
    // The range alone selects the standard here, so RGB with limited range is added as a
    // television mode.
    const auto element = PYXAVVideoColorElement::createColorElement(
        record, record.range == kRangeLimited ? kTelevision : kMonitor);
    element->set_virtual(is_virtual || i >= kSure);
    addElement(element);
  }
}

namespace {
// The order matters to `add_monitor_timings`: its DMT pass takes only the first 12 sizes, up to
// 2048x1536, and the first three are the ones that can be non-virtual. A new size in the middle
// shifts both limits.
constexpr struct {
  u16 width, height;
  Blanking blanking = Blanking::normal;
} kMonitorSizes[] = {{640, 480},
                     {800, 600},
                     {1024, 768},
                     {1280, 720},
                     {1280, 768},
                     {1280, 1024},
                     {1400, 1050},
                     {1680, 1050},
                     {1600, 1200},
                     {1920, 1080},
                     {1920, 1200},
                     {2048, 1536},
                     {2560, 1440},
                     {2560, 1600},
                     {3840, 2160},
                     {4096, 2160, Blanking::reduced_v2},
                     {5120, 2160, Blanking::reduced_v2},
                     {5120, 2880, Blanking::reduced}};

// Tries each size at 50 and 60 Hz, first as a DMT timing and then with the CVT formula. The same
// size and rate can therefore be added twice; `filter_timings` is what merges equivalent timings.
void add_monitor_timings(PYXAVSink& sink, u32 link_type, bool is_virtual) {
  using Timing = PYXAVVideoTimingElement;
  constexpr u32 kSure = 3, kSingleLink = 165'000'000;
  constexpr struct {
    Timing::Source source;
    Timing::Standard standard;
    u32 sizes;
  } kPasses[] = {{Timing::Source::standard_code, Timing::Standard::dmt, 12},
                 {Timing::Source::formula, Timing::Standard::cvt, std::size(kMonitorSizes)}};
  // A DVI link carries a pixel clock of up to 165 MHz, and a dual link 330 MHz. For DisplayPort
  // the limit is raised to the largest u32, so the link type excludes no timing here.
  u32 fastest = sink.data.is_dual_link ? 2 * kSingleLink : kSingleLink;
  if (link_type == kAvDisplayPort) fastest = ~0u;
  for (const auto& [source, standard, sizes] : kPasses)
    for (const u32 hertz : {50, 60})
      for (u32 i = 0; i < sizes; ++i) {
        const auto& [width, height, blanking] = kMonitorSizes[i];
        // The rate is a 16.16 fixed-point number: 60 Hz is 0x3C0000.
        const auto timing = Timing::initWithFormula(width, height, hertz << 16, source, standard, blanking);
        // The result is null if there is no timing for this combination, which is then left out.
        if (!timing || timing->pixelClock() > fastest) continue;
        timing->set_virtual(is_virtual || i >= kSure);
        sink.addElement(timing);
      }
}

// Asks for the fractional rate first. If the timing has one, such as 59.94 Hz, the loop runs again
// and adds the integer rate, 60 Hz. A 50 Hz timing has no fractional form, so it is added once.
void add_television_timing(PYXAVSink& sink, u32 code, bool is_virtual) {
  constexpr u32 kOverscanned = 1;
  for (const bool has_integer_rate : {false, true}) {
    const auto timing = PYXAVVideoTimingElement::initWithCEAShortID(code, has_integer_rate);
    timing->set_virtual(is_virtual);
    timing->setScanInformation(kOverscanned);
    sink.addElement(timing);
    if (!timing->isFractionalRate()) return;
  }
}
}  // namespace

void PYXAVSink::enumerateBasicTimingElements(u32 link_type, bool is_virtual) {
  SINK_DETAIL(*this, kAvLifecycle, "enumerateBasicTimingElements", "Setting basic %stiming elements for %s",
              virtual_element_log_prefix(is_virtual), PYXAV::link_type_name(link_type));
  // Depends on the numeric order of the link types: renumbering them changes which links get
  // monitor timings.
  if (link_type <= kAvDvi) add_monitor_timings(*this, link_type, is_virtual);
  if (link_type != kAvHdmi) return;
  for (const u32 code : {3, 4, 17, 19}) add_television_timing(*this, code, is_virtual);
  // Always virtual, even when the caller enumerates real elements.
  for (const u32 code : {16, 31, 93, 94, 95, 96, 97}) add_television_timing(*this, code, true);
}

void PYXAVSink::enumerateBasicAudioElements(u32 link_type, bool is_virtual) {
  SINK_DETAIL(*this, kAvLifecycle, "enumerateBasicAudioElements", "Setting basic audio elements for %s",
              PYXAV::link_type_name(link_type));
  // With `assumes_no_audio`, a virtual enumeration adds nothing, and a real one adds the basic
  // formats but stops before the compressed ones.
  if (link_type != kAvHdmi || (is_virtual && assumes_no_audio)) return;
  addElements(*PYXAVAudioElement::createBasicAudioElements(is_virtual));
  if (assumes_no_audio) return;
  for (const u32 format : {kAvAc3, kAvEac3, kAvAtmosEac3SevenOne, kAvTrueHdMat1, kAvTrueHdMat2, kAvAtmosMat2,
                           kAvTrueHdMat21, kAvAtmosMat21})
    addElements(*PYXAVAudioElement::createVirtualCompressedAudio(format));
}
