// Parses the first block of an EDID: identification, size, colours and timings.
#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/edid/edid.h"

namespace {
// EDID stores years as an offset from this one in a single byte: 34 means 2024.
constexpr u32 kFirstYear = 1990;

u32 from_big_endian(u8 high, u8 low) { return high << 8 | low; }
// Both functions take the bytes in the order in which they are stored, so 0x34, 0x12 gives 0x1234
// here.
u32 from_little_endian(u8 low, u8 high) { return from_big_endian(high, low); }

void parse_identity(PYXAVSink& sink, EdidBlock block) {
  constexpr u8 kIsModelYear = 0xFF;
  // The UUID consists of maker and product code, four zero bytes and bytes 16 to 23 of the block.
  // The serial number is not part of it, so displays that differ only in that share a UUID.
  std::array<u8, 16> uuid{};
  std::copy_n(block.begin() + 8, 4, uuid.begin());
  std::copy_n(block.begin() + 16, 8, uuid.begin() + 8);
  sink.attributes.publishObject("EDID UUID", uuid_string(uuid));

  ZLKDictionary* const to = sink.attributes.product_edid.get();
  const u32 maker = from_big_endian(block[8], block[9]);
  // Three letters are packed into five bits each, with 1 for A: 0x0443 holds 1, 2 and 3 and gives
  // ABC.
  const auto letter = [&](u32 shift) { return static_cast<u8>(0x40 + (maker >> shift & 0x1F)); };
  setManufacturerID(*to, {letter(10), letter(5), letter(0)}, true);
  PYXAV::setDictionaryNumber(to, "LegacyManufacturerID", maker);
  PYXAV::setDictionaryNumber(to, "ProductID", from_little_endian(block[10], block[11]));
  PYXAV::setDictionaryNumber(
      to, "SerialNumber",
      from_little_endian(block[12], block[13]) | from_little_endian(block[14], block[15]) << 16);
  // A week of 0xFF means that the next byte is the model year, so no date of manufacture is
  // stored.
  if (block[16] == kIsModelYear) {
    PYXAV::setDictionaryNumber(to, "ModelYear", block[17] + kFirstYear);
    return;
  }
  PYXAV::setDictionaryNumber(to, "WeekOfManufacture", block[16]);
  PYXAV::setDictionaryNumber(to, "YearOfManufacture", block[17] + kFirstYear);
}

// Returns the rounded quotient with 16 fractional bits.
constexpr u32 aspect_ratio(u32 width, u32 height) { return ((width << 16) + height / 2) / height; }

// Reads the size in centimetres. If only the width or only the height is set, the value encodes the aspect ratio
// instead: the side that is set is (value + 99) % as long as the other one.
void parse_screen_size(PYXAVSink& sink, u32 width, u32 height) {
  constexpr u32 kHundred = 100, kMin = 99;
  if (!width && !height) return;
  // A width of 79 without a height means 178 : 100, which gives 116,654 or about 1.78. The same
  // value as height gives the inverse, a portrait display.
  u32 ratio;
  if (width && height)
    ratio = aspect_ratio(width, height);
  else if (width)
    ratio = aspect_ratio(width + kMin, kHundred);
  else
    ratio = aspect_ratio(kHundred, height + kMin);
  ZLKDictionary* const to = sink.attributes.display.get();
  PYXAV::setDictionaryNumber(to, "AspectRatio", aspect_ratio_code(ratio));
  PYXAV::setDictionaryNumber(to, "PreciseAspectRatio", ratio);
  // With one side missing the other is no length, so it must not be stored as a size.
  if (!width || !height) return;
  PYXAV::setDictionaryNumber(to, "MaxHorizontalImageSize", width);
  PYXAV::setDictionaryNumber(to, "MaxVerticalImageSize", height);
}

void parse_primaries(PYXAVSink& sink, EdidBlock block) {
  // Each coordinate has ten bits: the upper eight have their own byte, and the lower two share
  // bytes 25 and 26, with four bits per point and x above y. If byte 25 is 0xE5, red gets 3 and 2,
  // green 1 and 1. `lower` may still carry bits further up, so edid_coordinate has to use just the
  // lowest two.
  const auto point = [&](u32 high, u32 low, u32 shift) {
    const u32 lower = block[low] >> shift;
    return Chromaticity{edid_coordinate(block[high], lower >> 2), edid_coordinate(block[high + 1], lower)};
  };
  sink.attributes.setChromaticity("Chromaticity", point(27, 25, 4), point(29, 25, 0), point(31, 26, 4));
  sink.attributes.addWhitePoint(point(33, 26, 0), parse_gamma(block[23]), true);
}

void parse_digital_input_colours(PYXAVSink& sink, u8 input, u8 feature) {
  // Indexed by bits 4 to 6 of the input byte. Code 0 gives no depth and is taken as 8; code 7
  // yields 0, for which the loop below adds no depth.
  constexpr u8 kDepthOf[] = {8, 6, 8, 10, 12, 14, 16, 0};
  SinkDescription& data = sink.data;
  ColourCapabilities& base = data.base;
  const u32 depth = kDepthOf[input >> 4 & 7];
  base.encodings |= bit_mask({kEncodingRgb});
  base.ranges |= bit_mask({kRangeFull});
  // Only from EDID 1.4 on do these two feature bits name encodings for digital inputs.
  const bool names_encodings = data.edid_version == 1 && data.edid_revision > 3 && feature & 0x18;
  if (names_encodings && (data.sink_type == kAvHdmi || data.sink_type == kAvDisplayPort)) {
    base.colorimetries |= bit_mask({kBt601, kBt709});
    if (feature & 0x08) base.encodings |= bit_mask({kEncoding444});
    if (feature & 0x10) {
      base.encodings |= bit_mask({kEncoding422, kEncoding422DisplayPort});
      if (sink.port.supportsHDMITunneling()) base.encodings |= bit_mask({kEncoding422Hdmi});
    }
  }
  // Adds the depths from 8 up to the given one, so 10 allows 8 and 10; a depth of 6 allows only 6.
  for (u32 i = 0; i < kDepthCount; ++i)
    if (kBitsPerComponent[i] >= std::min<u32>(depth, 8) && kBitsPerComponent[i] <= depth)
      base.depths |= 1u << i;
}

void parse_video_interface(SinkDescription& data, u8 type) {
  constexpr u8 kLastOfHdmi = 3, kOfDisplayPort = 5;
  constexpr u32 kOther = 5;
  // Up to EDID 1.3 the low bits do not name an interface, so the type known so far stays.
  if (data.edid_version <= 1 && data.edid_revision <= 3) return;
  data.is_display_port = type == kOfDisplayPort;
  data.sink_type = type <= kLastOfHdmi ? u32{kAvDvi} : data.is_display_port ? u32{kAvDisplayPort} : kOther;
}

void parse_colour_formats(PYXAVSink& sink, u8 input, u8 feature) {
  SinkDescription& data = sink.data;
  const bool is_digital = input & 0x80, is_srgb = feature & 0x04;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDBase",
              "videoInputDef=0x%02x feature=0x%02x digitalVideoInterface=%s", input, feature,
              is_digital ? "YES" : "NO");
  // Both bits are cleared first, so that exactly one of them is set afterwards, whatever an
  // earlier pass left.
  for (ColourCapabilities* const each : {&data.base, &data.cea})
    each->colorimetries = (each->colorimetries & ~bit_mask({kSRgb, kDefaultRgb})) |
                          bit_mask({is_srgb ? u32{kSRgb} : u32{kDefaultRgb}});
  PYXAV::setDictionaryBoolean(sink.attributes.display.get(), "DefaultColorSpaceIsSRGB", is_srgb);
  if (is_digital && data.sink_type != kAvVga) {
    // The colours must come first: they depend on the sink type, and parse_video_interface turns
    // HDMI interfaces into kAvDvi, which would lose the 4:4:4 and 4:2:2 encodings.
    parse_digital_input_colours(sink, input, feature);
    parse_video_interface(data, input & 0x0F);
    return;
  }
  constexpr u32 kRgbDisplay = 1;
  // For analog inputs the same two bits name the kind of display instead of encodings. Other kinds
  // than RGB are logged but still treated as RGB.
  const u32 type = feature >> 3 & 3;
  if (!is_digital && type != kRgbDisplay)
    SINK_LOG(sink, kAvWarning, "processEDIDBase",
             "unexpected displayType=%u for analog connection: assuming RGB capable\n", type);
  data.sink_type = kAvVga;
  data.base.encodings |= bit_mask({kEncodingRgb});
  data.base.ranges |= bit_mask({kRangeFull});
  data.base.depths |= bit_mask({kDepth8});
}

void parse_features(PYXAVSink& sink, u8 feature) {
  constexpr const char* kFormulas[] = {"None", "DMT", "GTF", "CVT", "CEA"};
  SinkDescription& data = sink.data;
  const bool is_new = data.edid_version >= 2 || data.edid_revision > 3;
  // Bit 0 promises a continuous range of rates; the formula behind it is CVT from EDID 1.4 on and
  // GTF before. If it is clear, the field keeps its value.
  if (feature & 0x01)
    data.continuous_frequencies = static_cast<u32>(is_new ? TimingTable::cvt : TimingTable::gtf);
  data.prefers_native = feature & 0x02;
  ZLKDictionary* const to = sink.attributes.display.get();
  // The field is used as an index, so the names must stay in the order of TimingTable.
  PYXAV::setDictionaryString(to, "ContinuousFrequencySupport", kFormulas[data.continuous_frequencies]);
  PYXAV::setDictionaryBoolean(to, "SupportsStandby", feature & 0x20);
  PYXAV::setDictionaryBoolean(to, "SupportsSuspend", feature & 0x40);
  PYXAV::setDictionaryBoolean(to, "SupportsActiveOff", feature & 0x80);
}
}  // namespace

// The byte holds gamma x 100 - 100, and the result has 16 fractional bits: 120 means 2.2 and gives
// 144,179. 0xFF means that no gamma is given and yields 0.
u32 parse_gamma(u8 value) {
  constexpr u8 kNone = 0xFF;
  return value == kNone ? 0 : ((value + 100u) << 16) / 100;
}

void processEDIDBase(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kShowsBorders = 2, kStandardCodes = 16, kDescriptors = 4, kMonitor = 1;
  SinkDescription& data = sink.data;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDBase", "Processing base EDID");
  // Version and revision must be stored first, because the functions for colours and features read
  // them from the sink to interpret their bits.
  data.edid_version = block[18];
  data.edid_revision = block[19];
  data.base.scan = data.cea.scan = kShowsBorders;
  parse_identity(sink, block);
  parse_screen_size(sink, block[21], block[22]);
  parse_primaries(sink, block);
  parse_colour_formats(sink, block[20], block[24]);
  parse_features(sink, block[24]);
  add_established_timings(sink, block.subspan<35, 3>());
  add_standard_timings(sink, block.subspan<38, kStandardCodes>());
  // The four descriptors of 18 bytes start at 54, 72, 90 and 108; the last argument singles out
  // the first.
  for (u32 i = 0; i < kDescriptors; ++i)
    processEDIDDetailed(
        sink, EdidDescriptor(block.data() + 54 + i * EdidDescriptor::extent, EdidDescriptor::extent),
        kMonitor, i == 0);
}
