// Timings by old bit maps and codes, and what else descriptors say.
#include <algorithm>
#include <cstring>

#include "display/av/base/dictionary.h"
#include "display/av/edid/edid.h"

namespace {
using Timing = PYXAVVideoTimingElement;

struct ListedTiming {
  u16 width, height;  // 0: nobody has this bit
  u8 rate;            // hertz
  Blanking blanking = Blanking::usual;
};

template <typename Action>
void for_each_set_bit(PYXAVSink& sink, std::span<const u8> bytes, std::span<const ListedTiming> timings,
                      Action action) {
  for (u32 i = 0; i < timings.size(); ++i) {
    if (!(bytes[i / 8] >> i % 8 & 1) || !timings[i].width) continue;
    SINK_DETAIL(sink, kAvElements, "processEDID", "index=%d", i);
    action(timings[i]);
  }
}

Timing::Standard formula_of(const SinkData& data) {
  return static_cast<Timing::Standard>(std::max(data.continuous_frequencies, 1u));
}

void add(PYXAVSink& sink, const char* kind, const Ref<Timing>& timing) {
  if (!timing) return;
  SINK_DETAIL(sink, kAvElements, "processEDID", "Adding %s timing for %d x %d @ %d", kind, timing->active(0),
              timing->active(1), timing->preciseSyncRate(1) >> 16);
  sink.addElement(timing);
}

// As monitors have it, with little blanking if there is a choice; else as the display computes it.
void add_listed_timing(PYXAVSink& sink, const char* kind, Timing::Source source, u32 width, u32 height,
                       u32 rate) {
  const auto find = [&](Timing::Standard standard, Blanking blanking) {
    return Timing::initWithFormula(width, height, rate << 16, source, standard, blanking);
  };
  auto timing = find(Timing::Standard::dmt, Blanking::reduced);
  if (!timing) timing = find(Timing::Standard::dmt, Blanking::usual);
  if (!timing) timing = find(formula_of(sink.data), Blanking::any);
  add(sink, kind, timing);
}
}  // namespace

void add_established_timings(PYXAVSink& sink, std::span<const u8, 3> bits) {
  static constexpr ListedTiming kTimings[24] = {{800, 600, 60},
                                                {800, 600, 56},
                                                {640, 480, 75},
                                                {640, 480, 72},
                                                {640, 480, 67},
                                                {640, 480, 60},
                                                {720, 400, 88},
                                                {720, 400, 70},
                                                {1280, 1024, 75},
                                                {1024, 768, 75},
                                                {1024, 768, 70},
                                                {1024, 768, 60},
                                                {},
                                                {832, 624, 75},
                                                {800, 600, 75},
                                                {800, 600, 72},
                                                {},
                                                {},
                                                {},
                                                {},
                                                {},
                                                {},
                                                {},
                                                {1152, 870, 75}};
  SINK_DETAIL(sink, kAvElements, "processEDID", "established=%02x established1=%02x established2=%02x",
              bits[0], bits[1], bits[2]);
  for_each_set_bit(sink, bits, kTimings, [&](const ListedTiming& timing) {
    add_listed_timing(sink, "established", Timing::Source::established, timing.width, timing.height,
                      timing.rate);
  });
}

void add_standard_timings(PYXAVSink& sink, std::span<const u8> codes) {
  constexpr u8 kUnused = 1;
  constexpr struct { u32 width, height; } kShapes[] = {{8, 5}, {4, 3}, {5, 4}, {16, 9}};
  for (u32 i = 0; i + 1 < codes.size(); i += 2) {
    const u8 size = codes[i], rate = codes[i + 1];
    if (size == kUnused && rate == kUnused) continue;
    SINK_DETAIL(sink, kAvElements, "processEDID", "timingID=0x%04x", size | rate << 8);
    const u32 width = (size + 31u) * 8;
    const auto& shape = kShapes[rate >> 6];
    add_listed_timing(sink, "standard", Timing::Source::standard_code, width,
                      width * shape.height / shape.width, (rate & 0x3F) + 60u);
  }
}

void add_cvt_timings(PYXAVSink& sink, std::span<const u8> codes) {
  constexpr struct { u32 width, height; } kShapes[] = {{4, 3}, {16, 9}, {16, 10}, {15, 9}};
  constexpr u8 kRates[] = {50, 60, 75, 85};
  for (u32 i = 0; i + 2 < codes.size(); i += 3) {
    const u32 height = (codes[i] + (codes[i + 1] >> 4) * 256u + 1) * 2;
    const auto& shape = kShapes[codes[i + 1] >> 2 & 3];
    const u32 preferred = codes[i + 2] >> 5 & 3;
    const bool is_supported = codes[i + 2] >> (4 - preferred) & 1;
    if (is_supported)
      add(sink, "CVT",
          Timing::initWithFormula(height * shape.width / shape.height / 8 * 8, height,
                                  kRates[preferred] << 16, Timing::Source::formula, Timing::Standard::cvt,
                                  Blanking::usual));
  }
}

// Descriptors

namespace {
void add_detailed_timing(PYXAVSink& sink, EdidDescriptor descriptor, u32 standard_type, bool is_preferred) {
  constexpr u32 kNative = 3000, kPreferred = 1000;
  const auto timing = Timing::initWithDetailedTiming(descriptor, standard_type);
  if (!timing) return;
  timing->setPreferred(is_preferred, sink.data.prefers_native ? kNative : kPreferred);
  SINK_DETAIL(sink, kAvElements, "processEDIDDetailed", "Adding %sdetailed timing for %d x %d @ %d%s",
              is_preferred ? "preferred " : "", timing->active(0), timing->active(1),
              timing->preciseSyncRate(1) >> 16, timing->isInterlaced() ? "i" : "p");
  sink.addElement(timing);
}

void add_more_established_timings(PYXAVSink& sink, std::span<const u8, 6> bits) {
  using enum Blanking;
  static constexpr ListedTiming kTimings[48] = {{1152, 864, 75},
                                                {1024, 768, 85},
                                                {800, 600, 85},
                                                {848, 480, 60},
                                                {640, 480, 85},
                                                {720, 400, 85},
                                                {640, 400, 85},
                                                {640, 350, 85},
                                                {1280, 1024, 85},
                                                {1280, 1024, 60},
                                                {1280, 960, 85},
                                                {1280, 960, 60},
                                                {1280, 768, 85},
                                                {1280, 768, 75},
                                                {1280, 768, 60},
                                                {1280, 768, 60, reduced},
                                                {1400, 1050, 75},
                                                {1400, 1050, 60},
                                                {1400, 1050, 60, reduced},
                                                {1440, 900, 85},
                                                {1440, 900, 75},
                                                {1440, 900, 60},
                                                {1440, 900, 60, reduced},
                                                {1360, 768, 60},
                                                {1600, 1200, 70},
                                                {1600, 1200, 65},
                                                {1600, 1200, 60},
                                                {1680, 1050, 85},
                                                {1680, 1050, 75},
                                                {1680, 1050, 60},
                                                {1680, 1050, 60, reduced},
                                                {1400, 1050, 85},
                                                {1920, 1200, 60},
                                                {1920, 1200, 60, reduced},
                                                {1856, 1392, 75},
                                                {1856, 1392, 60},
                                                {1792, 1344, 75},
                                                {1792, 1344, 60},
                                                {1600, 1200, 85},
                                                {1600, 1200, 75},
                                                {},
                                                {},
                                                {},
                                                {},
                                                {1920, 1440, 75},
                                                {1920, 1440, 60},
                                                {1920, 1200, 85},
                                                {1920, 1200, 75}};
  SINK_DETAIL(sink, kAvElements, "processEDIDDetailed",
              "established=%02x established1=%02x established2=%02x established3=%02x established4=%02x "
              "established5=%02x",
              bits[0], bits[1], bits[2], bits[3], bits[4], bits[5]);
  for_each_set_bit(sink, bits, kTimings, [&](const ListedTiming& timing) {
    add(sink, "established",
        Timing::initWithFormula(timing.width, timing.height, timing.rate << 16, Timing::Source::established,
                                formula_of(sink.data), timing.blanking));
  });
}

// Up to its end or 13 characters, without blanks behind.
Ref<ZLKString> descriptorString(std::span<const u8, 13> bytes) {
  constexpr char kEnd = '\n';
  char text[14]{};
  std::memcpy(text, bytes.data(), bytes.size());
  u32 length = static_cast<u32>(std::ranges::find(text, kEnd) - text);
  length = std::min<u32>(length, bytes.size());
  while (length && text[length - 1] == ' ') --length;
  text[length] = 0;
  return ZLKString::withCString(text);
}

void read_range_limits(PYXAVSink& sink, EdidDescriptor descriptor) {
  constexpr u32 kMore = 255;
  const u8 flags = descriptor[4];
  const auto read = [&](u32 at, u32 shift) {
    const bool has_more_least = (flags >> shift & 3) == 3, has_more_most = flags >> shift & 2;
    return SinkData::Rates{descriptor[at] + (has_more_least ? kMore : 0),
                           descriptor[at + 1] + (has_more_most ? kMore : 0)};
  };
  SinkData& data = sink.data;
  data.refresh_rates = read(5, 0);
  data.line_rates = read(7, 2);
  ZLKDictionary* const to = sink.attributes.display.get();
  PYXAV::setDictionaryNumber(to, "MinimumRefreshRate", data.refresh_rates.least);
  PYXAV::setDictionaryNumber(to, "MaximumRefreshRate", data.refresh_rates.most);
  PYXAV::setDictionaryBoolean(to, "SupportsVariableRefreshRate", sink.port.supportsVariableRefreshRate());
}

void add_white_points(PYXAVSink& sink, EdidDescriptor descriptor) {
  constexpr u8 kNoGamma = 0xFF;
  for (const u32 at : {5, 10}) {
    const auto entry = descriptor.subspan(at, 5);
    if (!entry[0]) continue;
    const Chromaticity white{((entry[1] >> 2 & 3u) | entry[2] << 2) << 6, ((entry[1] & 3u) | entry[3] << 2)
                                                                              << 6};
    const u32 gamma = entry[4] == kNoGamma ? 0 : ((entry[4] + 100u) << 16) / 100;
    sink.attributes.addWhitePoint(white, gamma, false);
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
  if (descriptor[0] || descriptor[1])
    return add_detailed_timing(sink, descriptor, standard_type, is_preferred);
  if (descriptor[2]) return;
  ZLKDictionary& product = *sink.attributes.product_edid;
  switch (descriptor[3]) {
    case kEstablishedTimings: return add_more_established_timings(sink, descriptor.subspan<6, 6>());
    case kCvtCodes: return add_cvt_timings(sink, descriptor.subspan<6, 12>());
    case kStandardTimings: return add_standard_timings(sink, descriptor.subspan<5, 12>());
    case kWhitePoints: return add_white_points(sink, descriptor);
    case kName: return product.setObject("ProductName", descriptorString(descriptor.subspan<5, 13>()));
    case kRangeLimits: return read_range_limits(sink, descriptor);
    case kSerialNumber:
      return product.setObject("AlphanumericSerialNumber", descriptorString(descriptor.subspan<5, 13>()));
    default: return;
  }
}
