// Creates elements (timings, colour modes and audio formats) from the data that a display reports.
#include "display/av/base/dictionary.h"
#include "display/av/base/tunables.h"
#include "display/av/edid/edid.h"
#include "display/av/sink/sink.h"

namespace {
constexpr u32 kMonitorColourStandard = 1,
              kTelevisionColourStandard = 2;  // the standard that a colour mode belongs to

// The EDID of one display contains wrong rates for its timings.
void add_corrected_timings(PYXAVSink& sink) {
  // The rate is in 16.16 fixed point and has to agree with the clock and the 2000 pixels of a
  // line: 134'745'000 / (2000 * 1124) is 59.94 Hz, or 0x3BF0A0. The lines must add up too: 1080 +
  // 8 + 6 + 30 = 1124. The three timings thus reach about 60, 50 and 48 Hz at nearly the same
  // clock, by changing only the front porch.
  constexpr struct {
    u32 lines, front_porch, rate, clock;
  } kTimings[] = {{1124, 30, 0x3B'F0A0, 134'745'000},
                  {1347, 253, 0x32'0000, 134'700'000},
                  {1405, 311, 0x2F'F3B3, 134'745'000}};
  for (const auto& [lines, front_porch, rate, clock] : kTimings)
    sink.addElement(PYXAVVideoTimingElement::initWithData(
        {.flags = 0,
         .axes = {TimingAxis{2000, 1920, 32, 40, 8, 0, 1, 0},
                  TimingAxis{lines, 1080, 8, 6, front_porch, rate, 0, 0}},
         .pixel_clock = clock,
         .aspect_ratio = 0,
         .scan = 0},
        {.standard_type = 0}));
  SINK_LOG(sink, kAvInfo, "enumerateElements", "Added 1920x1080 timings for Vorendal");
}
}  // namespace

// Reads the EDID first, since it decides between the display's own elements and the basic ones.
// The colour modes, Dolby Vision modes and channel layouts follow in both cases, from what `data`
// and `attributes` contain by then.
void PYXAVSink::enumerateElements() {
  SINK_DETAIL(*this, kAvLifecycle, "enumerateElements", "Enumerating elements");
  compression = port.getDSCCapabilities(false);
  // The result isn't needed: `edid` is null below if there is no usable EDID.
  ignore(processEDID(*this));
  PYXAV::setDictionaryNumber(attributes.display.get(), "PortID", port.getPortID());
  // Set before the call below, so that the port receives the topology with this flag.
  topology.flags |= SinkTopology::kEnumerated;
  port.notifyRemoved(topology);
  if (edid) {
    if (attributes.matchesSinkProduct("VLK", 0xAE2D)) add_corrected_timings(*this);
  } else {
    SINK_DETAIL(*this, kAvLifecycle, "enumerateElements",
                "Enumerating basic elements due to EDID read errors.");
    // Passes false, so these elements are not all virtual: with no EDID, the surest of them have
    // to serve as real modes.
    enumerateBasicAudioElements(data.sink_type, false);
    enumerateBasicColorElements(data.sink_type, false);
    enumerateBasicTimingElements(data.sink_type, false);
  }
  enumerate_colours();
  enumerate_dolby_vision();
  enumerate_channel_layouts();
  SINK_DETAIL(*this, kAvLifecycle, "enumerateElements", "Final downstream type is %s",
              PYXAV::link_type_name(data.sink_type));
}

// --- Colour modes ----------------------------------------------------------------------------------------------------

void PYXAVSink::add_colour(const ColourRecord& record, u32 standard,
                           const PYXAVVideoColorElement::Characteristics& characteristics) {
  addElement(PYXAVVideoColorElement::createColorElement(record, standard, characteristics));
}

void PYXAVSink::enumerate_colours() {
  SINK_DETAIL(*this, kAvLifecycle, "enumerateColorElements", "Enumerating color elements");
  // The display reports separate depths for 4:2:0, so television modes are enumerated in two
  // passes, one for 4:2:0 alone and one for all other encodings. If `depths` has 8, 10 and 12 bits
  // but `depths_420` only 8, a single pass would also add 4:2:0 with 10 and 12 bits.
  ColourCapabilities halved = data.cea;
  halved.encodings &= bit_mask({kEncoding420});
  halved.depths = data.cea.depths_420;
  ColourCapabilities whole = data.cea;
  whole.encodings &= ~bit_mask({kEncoding420});
  enumerateColorElements(kMonitorColourStandard, data.base);
  enumerateColorElements(kTelevisionColourStandard, whole);
  enumerateColorElements(kTelevisionColourStandard, halved);
}

namespace {
// Decides which combinations of encoding, depth and transfer function are useful, and which links support them.
class ColourModeRules {
 public:
  explicit ColourModeRules(PYXAVSink& sink) : sink_(sink) {}

  // Returns the depth that is used with an encoding, or kDepthCount if the encoding can't be used.
  u32 usable_depth(u32 encoding, u32 depth, u32 transfer_function) const {
    const u32 link = sink_.data.sink_type;
    const bool is_digital = link == kAvHdmi || link == kAvDisplayPort;
    // PQ and the transfer functions numbered after it need at least 10 bits, the others 6. This
    // relies on the order of both the transfer functions and the depth indices.
    const bool is_deep_enough = depth >= (transfer_function >= kPq ? kDepth10 : kDepth6);
    // RGB is the only encoding that is accepted on every link, so it is decided before the link is
    // checked.
    if (encoding == kEncodingRgb) return is_deep_enough ? depth : kDepthCount;
    // Dolby Vision modes are added by `enumerate_dolby_vision` from their own masks, so they don't
    // belong in the general ones.
    if (is_dolby(encoding)) {
      SINK_LOG(sink_, kAvError, "enumerateColorElements", "Unexpected Dolby Vision encoding %s",
               PYXAV::pixel_encoding_name(encoding));
      return kDepthCount;
    }
    if (!is_digital) return kDepthCount;
    if (encoding == kEncoding422Hdmi && !sink_.port.supportsHDMITunneling()) {
      SINK_DETAIL(sink_, kAvLifecycle, "enumerateColorElements", "Skipping YCbCr422T_HDMI");
      return kDepthCount;
    }
    // For HDMI, `is_deep_enough` is not consulted, because a reported depth of 8 stands for 12
    // bits there. With PQ, 8 bits would fail that test, and the 12-bit mode would be lost.
    if (is_422(encoding)) {
      // HDMI always sends 4:2:2 with 12 bits, whichever depth the display reports. To add this mode only once, it is
      // added when `depth` is 8 bits.
      if (link == kAvHdmi) return depth == kDepth8 ? kDepth12 : kDepthCount;
      // Only DisplayPort gets here. The two special forms of 4:2:2 exist just with 12 bits, while
      // plain 4:2:2 follows the general rule for depths.
      if (encoding != kEncoding422) return depth == kDepth12 ? depth : kDepthCount;
    }
    return is_deep_enough ? depth : kDepthCount;
  }

  // YCbCr is used with limited range only; RGB can have either.
  static bool supports_range(u32 encoding, u32 range) { return !is_ycc(encoding) || range == kRangeLimited; }

  // Expects the depth that `usable_depth` returned, not the reported one. HDMI 4:2:2 that was
  // found through 8 bits counts as 12 bits here and can have BT.2020.
  bool supports_colorimetry(u32 encoding, u32 depth, u32 transfer_function, u32 colorimetry) const {
    constexpr u32 kWide = bit_mask({kBt2020ConstantYcc, kBt2020Ycc, kBt2020Rgb});
    constexpr u32 kNarrow = 0x3F | bit_mask({kSRgb, kAdobeRgb});
    if (has_bit(kWide, colorimetry) && depth < kDepth10) return false;
    // When uncommon modes are filtered, HDR is not combined with the narrow colour spaces.
    if (filters_uncommon_ && transfer_function != kSdr && has_bit(kNarrow, colorimetry)) return false;
    // `kDolbyColorimetry` divides the list: values above it belong to RGB and values below it to
    // YCbCr. It matches neither, so it yields no mode here. A new colorimetry must be numbered on
    // the correct side.
    if (encoding == kEncodingRgb) return colorimetry > kDolbyColorimetry;
    return is_ycc(encoding) && colorimetry < kDolbyColorimetry;
  }

  // Drops SDR with 12 bits or more when uncommon modes are filtered. It gets the reported depth,
  // so HDMI 4:2:2 in SDR passes as 8 bits even though it is sent with 12.
  bool is_usual_depth(u32 transfer_function, u32 depth) const {
    return !filters_uncommon_ || transfer_function != kSdr || depth < kDepth12;
  }

 private:
  static bool is_422(u32 encoding) {
    return has_bit(bit_mask({kEncoding422, kEncoding422DisplayPort, kEncoding422Hdmi}), encoding);
  }
  static bool is_ycc(u32 encoding) {
    return is_422(encoding) || encoding == kEncoding420 || encoding == kEncoding444;
  }
  // The range check needs the Dolby encodings from `kEncodingDolby422` to `kEncodingDolbyRgb` to
  // stay consecutive.
  static bool is_dolby(u32 encoding) {
    return encoding == kEncodingDolby || (encoding >= kEncodingDolby422 && encoding <= kEncodingDolbyRgb);
  }

  PYXAVSink& sink_;
  // Read once, so that all modes of one enumeration follow the same setting.
  const bool filters_uncommon_ = av_tunables().filters_uncommon_modes;
};

// Calls `action` with the index of each set bit below `count`, in rising order: the set 0b101
// gives 0 and 2. An empty set gives no calls.
template <typename Action>
void for_each_bit(u32 set, u32 count, Action action) {
  for (u32 i = 0; i < count; ++i)
    if (has_bit(set, i)) action(i);
}
}  // namespace

// Combines all reported abilities and adds the combinations that `ColourModeRules` accepts. An
// empty mask for depths, encodings, ranges or colorimetries therefore results in no modes at all.
void PYXAVSink::enumerateColorElements(u32 standard, const ColourCapabilities& abilities) {
  const char* const name = standard == kMonitorColourStandard ? "VESA" : "CEA";
  SINK_DETAIL(*this, kAvLifecycle, "enumerateColorElements", "Enumerating color elements for %s", name);
  u32 transfer_functions = abilities.transfer_functions;
  // Without this default, the outer loop would have nothing to do, and a display that reports no
  // transfer function would get no colour modes.
  if (!transfer_functions) {
    SINK_LOG(*this, kAvNotice, "enumerateColorElements",
             "%s: No specific EOTF support indicated; assuming traditional gamma (SDR)", name);
    transfer_functions = bit_mask({kSdr});
  }
  const PYXAVVideoColorElement::Characteristics normal{
      .luminance = attributes.dictionary("Luminance"),
      .hdr_static_metadata_types = hdr_static_metadata_types};
  // The display's own primaries and white point are attached only to modes with `kDefaultRgb`.
  // Modes with another colorimetry get `normal`, which leaves them out.
  auto with_own_primaries = normal;
  with_own_primaries.chromaticity = attributes.dictionary("Chromaticity");
  with_own_primaries.white_point = attributes.dictionary("DefaultWhitePoint");

  const ColourModeRules rules(*this);
  // Each rule is applied in the outermost loop where its values are known, so a rejected depth or
  // encoding skips all the loops inside it.
  for_each_bit(transfer_functions, kTransferFunctionCount, [&](u32 transfer) {
    for_each_bit(abilities.depths, kDepthCount, [&](u32 named_depth) {
      if (!rules.is_usual_depth(transfer, named_depth)) return;
      for_each_bit(abilities.encodings, kEncodingCount, [&](u32 encoding) {
        // `named_depth` is what the display reports and `depth` is what the mode uses. They differ
        // for 4:2:2 over HDMI, where 8 bits become 12. The colorimetry rule and the record need
        // `depth`.
        const u32 depth = rules.usable_depth(encoding, named_depth, transfer);
        if (depth == kDepthCount) return;
        for_each_bit(abilities.ranges, kRangeCount, [&](u32 range) {
          if (!rules.supports_range(encoding, range)) return;
          for_each_bit(abilities.colorimetries, kColorimetryCount, [&](u32 colorimetry) {
            if (rules.supports_colorimetry(encoding, depth, transfer, colorimetry))
              add_colour({.depth = kBitsPerComponent[depth],
                          .encoding = encoding,
                          .range = range,
                          .colorimetry = colorimetry,
                          .transfer_function = transfer,
                          .flags = isDSCSupportedForColor(encoding, depth, kAvUpstream)},
                         standard, colorimetry == kDefaultRgb ? with_own_primaries : normal);
          });
        });
      });
    });
  });
}

// Uses the luminance, primaries and white point that were stored for Dolby Vision, not those of
// the ordinary modes. All these modes have PQ and belong to the television standard.
void PYXAVSink::enumerate_dolby_vision() {
  const DolbyVision& dolby = data.dolby;
  const PYXAVVideoColorElement::Characteristics more{
      .chromaticity = attributes.dictionary("DolbyVisionChromaticity"),
      .white_point = attributes.dictionary("DolbyVisionWhitePoint"),
      .luminance = attributes.dictionary("DolbyVisionLuminance")};
  const auto add = [&](u32 encoding, u32 depth, u32 range, u32 colorimetry) {
    // Encodings that the display doesn't report are ignored here, so the calls below can simply
    // try each one.
    if (has_bit(dolby.encodings, encoding))
      add_colour({.depth = kBitsPerComponent[depth],
                  .encoding = encoding,
                  .range = range,
                  .colorimetry = colorimetry,
                  .transfer_function = kPq,
                  .flags = isDSCSupportedForColor(encoding, depth, kAvUpstream)},
                 kTelevisionColourStandard, more);
  };
  // These two encodings have 12 bits and full range whatever `dolby.depths` contains, and take the
  // colorimetry that the display reports.
  for (const u32 encoding : {kEncodingDolby, kEncodingDolbyHdmi})
    add(encoding, kDepth12, kRangeFull, dolby.colorimetry);
  SINK_DETAIL(*this, kAvLifecycle, "enumerateDolbyVisionColorElements",
              "LL DolbyVision color depth mask=0x%08X, colorEncodingMask=0x%08x", dolby.depths,
              dolby.encodings);
  // Only 4:4:4 and RGB depend on the reported depths. If the mask has just 10 bits, each of them
  // is added at most once; an empty mask adds neither.
  for (const u32 depth : {kDepth10, kDepth12}) {
    if (!has_bit(dolby.depths, depth)) continue;
    add(kEncodingDolby444, depth, kRangeLimited, kBt2020Ycc);
    add(kEncodingDolbyRgb, depth, kRangeLimited, kBt2020Rgb);
  }
  for (const u32 encoding : {kEncodingDolby422, kEncodingDolby422DisplayPort, kEncodingDolby422Hdmi})
    if (encoding != kEncodingDolby422Hdmi || port.supportsHDMITunneling())
      add(encoding, kDepth12, kRangeLimited, kBt2020Ycc);
}

// Adds all channel layouts for which the display has the speakers. The front speakers always exist.
void PYXAVSink::enumerate_channel_layouts() {
  // Allocation 0 always fits because its speakers are included here, so at least one layout is
  // added even if `data.speakers` is zero.
  const u32 speakers = data.speakers | speakers_of_channel_allocation(0);
  for (u32 channel_allocation = 0; channel_allocation < kChannelAllocationCount; ++channel_allocation)
    if (!(speakers_of_channel_allocation(channel_allocation) & ~speakers))
      addElement(PYXAVAudioChannelLayoutElement::createChannelLayoutElement(channel_allocation));
}
