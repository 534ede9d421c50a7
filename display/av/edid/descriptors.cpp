// Parses the 18-byte descriptors of an EDID, which contain a timing or other data about the display.
#include <algorithm>
#include <cstring>

#include "display/av/base/dictionary.h"
#include "display/av/edid/edid.h"

namespace {
void add_detailed_timing(PYXAVSink& sink, EdidDescriptor descriptor, u32 standard_type, bool is_preferred) {
  // Video codes of a CEA extension start at 2000. A preferred detailed timing therefore outranks
  // them only if the display prefers its native format.
  constexpr u32 kNative = 3000, kPreferred = 1000;
  const auto timing = PYXAVVideoTimingElement::initWithDetailedTiming(descriptor, standard_type);
  if (!timing) return;
  timing->setPreferred(is_preferred, sink.data.prefers_native ? kNative : kPreferred);
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDDetailed", "Adding %sdetailed timing for %d x %d @ %d%s",
              is_preferred ? "preferred " : "", timing->active(0), timing->active(1),
              timing->preciseSyncRate(1) >> 16, timing->isInterlaced() ? "i" : "p");
  sink.addElement(timing);
}

// Returns the text up to a line feed, at most 13 characters, without trailing spaces.
Ref<ZLKString> descriptorString(std::span<const u8, 13> bytes) {
  constexpr char kEnd = '\n';
  // One byte more than the descriptor holds, so that there is room for the final zero.
  char text[14]{};
  std::memcpy(text, bytes.data(), bytes.size());
  u32 length = static_cast<u32>(std::ranges::find(text, kEnd) - text);
  // Without a line feed, find returns the end of the array, 14, which would include the extra
  // byte. For "LG HDR 4K" with a line feed behind it, the length is 9.
  length = std::min<u32>(length, bytes.size());
  while (length && text[length - 1] == ' ') --length;
  text[length] = 0;
  return ZLKString::withCString(text);
}

// Each limit is one byte, and two flag bits per range can raise it by 255. Flags of 0x0A raise
// both upper limits only: a stored 144 becomes 399, while a lower limit of 48 stays.
void parse_range_limits(PYXAVSink& sink, EdidDescriptor descriptor) {
  constexpr u32 kMore = 255;
  const u8 flags = descriptor[4];
  const auto read = [&](u32 at, u32 shift) {
    // The lower limit is raised only if both bits are set, the upper one whenever the higher bit
    // is. A lower bit on its own changes nothing here.
    const bool has_more_least = (flags >> shift & 3) == 3, has_more_most = flags >> shift & 2;
    return SinkDescription::SyncRateRange{descriptor[at] + (has_more_least ? kMore : 0),
                                          descriptor[at + 1] + (has_more_most ? kMore : 0)};
  };
  SinkDescription& data = sink.data;
  // Bytes 5 and 6 use flag bits 0 and 1, bytes 7 and 8 use bits 2 and 3.
  data.refresh_rates = read(5, 0);
  data.line_rates = read(7, 2);
  ZLKDictionary* const to = sink.attributes.display.get();
  PYXAV::setDictionaryNumber(to, "MinimumRefreshRate", data.refresh_rates.min);
  PYXAV::setDictionaryNumber(to, "MaximumRefreshRate", data.refresh_rates.max);
  PYXAV::setDictionaryBoolean(to, "SupportsVariableRefreshRate", sink.port.supports_variable_refresh_rate());
}

void add_white_points(PYXAVSink& sink, EdidDescriptor descriptor) {
  // There is room for two entries of five bytes: an index, the lower bits of both coordinates, the
  // upper bits of x and of y, and the gamma.
  for (const u32 at : {5, 10}) {
    const auto entry = descriptor.subspan(at, 5);
    // Index 0 marks an unused entry; the other one may still be used.
    if (!entry[0]) continue;
    // edid_coordinate keeps only the two lowest bits of its second argument, so y needs no shift.
    // For 0x0D, x gets 3 and y gets 1.
    const Chromaticity white{edid_coordinate(entry[2], entry[1] >> 2), edid_coordinate(entry[3], entry[1])};
    sink.attributes.addWhitePoint(white, parse_gamma(entry[4]), false);
  }
}
}  // namespace

void processEDIDDetailed(PYXAVSink& sink, EdidDescriptor descriptor, u32 standard_type, bool is_preferred) {
  enum Tag : u8 {
    kEstablishedTimings = 0xF7,
    kCvtCodes = 0xF8,
    kStandardTimings = 0xFA,
    kWhitePoints = 0xFB,
    kName = 0xFC,
    kRangeLimits = 0xFD,
    kSerialNumber = 0xFF,
  };
  // A timing starts with its pixel clock, which is not zero. Two zero bytes therefore mark other
  // data, whose kind is in byte 3.
  if (descriptor[0] || descriptor[1]) {
    add_detailed_timing(sink, descriptor, standard_type, is_preferred);
    return;
  }
  if (descriptor[2]) return;
  ZLKDictionary& product = *sink.attributes.product_edid;
  // Text and standard timings start at byte 5, the other two lists of timings at byte 6. Unknown
  // tags are ignored.
  switch (descriptor[3]) {
    case kEstablishedTimings: add_established_timings_3(sink, descriptor.subspan<6, 6>()); return;
    case kCvtCodes: add_cvt_timings(sink, descriptor.subspan<6, 12>()); return;
    case kStandardTimings: add_standard_timings(sink, descriptor.subspan<5, 12>()); return;
    case kWhitePoints: add_white_points(sink, descriptor); return;
    case kName: product.setObject("ProductName", descriptorString(descriptor.subspan<5, 13>())); return;
    case kRangeLimits: parse_range_limits(sink, descriptor); return;
    case kSerialNumber:
      product.setObject("AlphanumericSerialNumber", descriptorString(descriptor.subspan<5, 13>()));
      return;
    default: return;
  }
}
