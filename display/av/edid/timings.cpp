// Converts the bit maps and codes of older EDIDs to timings.
#include <algorithm>

#include "display/av/edid/edid.h"

namespace {
using Timing = PYXAVVideoTimingElement;

struct SizeAndRate {
  u16 width, height;  // 0: this bit of the EDID's bit map has no meaning
  u8 rate;            // Hz
  Blanking blanking = Blanking::normal;
};

template <typename Action>
void for_each_bit(std::span<const u8> bytes, Action action) {
  for (u32 i = 0; i < bytes.size() * 8; ++i)
    if (bytes[i / 8] >> i % 8 & 1) action(i);
}

Timing::Standard supported_timing_formula(const SinkDescription& data) {
  return static_cast<Timing::Standard>(std::max(data.continuous_frequencies, 1u));
}

void add(PYXAVSink& sink, const char* kind, const Ref<Timing>& timing) {
  if (!timing) return;
  SINK_DETAIL(sink, kAvSinkElements, "processEDID", "Adding %s timing for %d x %d @ %d", kind,
              timing->active(0), timing->active(1), timing->preciseSyncRate(1) >> 16);
  sink.addElement(timing);
}

// Adds the standard timing for monitors (DMT) with this size and rate, preferably with reduced blanking. If there is no
// standard timing, calculates one with the formula that the display supports.
void add_dmt_or_formula_timing(PYXAVSink& sink, const char* kind, Timing::Source source, u32 width,
                               u32 height, u32 rate) {
  const auto find = [&](Timing::Standard standard, Blanking blanking) {
    return Timing::initWithFormula(width, height, rate << 16, source, standard, blanking);
  };
  auto timing = find(Timing::Standard::dmt, Blanking::reduced);
  if (!timing) timing = find(Timing::Standard::dmt, Blanking::normal);
  if (!timing) timing = find(supported_timing_formula(sink.data), Blanking::any);
  add(sink, kind, timing);
}
}  // namespace

void add_established_timings(PYXAVSink& sink, std::span<const u8, 3> bits) {
  static constexpr SizeAndRate kTimings[24] = {{800, 600, 60},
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
  SINK_DETAIL(sink, kAvSinkElements, "processEDID", "established=%02x established1=%02x established2=%02x",
              bits[0], bits[1], bits[2]);
  for_each_bit(bits, [&](u32 i) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDID", "index=%d", i);
    const SizeAndRate& timing = kTimings[i];
    add_dmt_or_formula_timing(sink, "established", Timing::Source::established, timing.width, timing.height,
                              timing.rate);
  });
}

void add_standard_timings(PYXAVSink& sink, std::span<const u8> codes) {
  constexpr u8 kUnused = 1;
  constexpr struct { u32 width, height; } kShapes[] = {{8, 5}, {4, 3}, {5, 4}, {16, 9}};
  for (u32 i = 0; i + 1 < codes.size(); i += 2) {
    const u8 size = codes[i], rate = codes[i + 1];
    if (size == kUnused && rate == kUnused) continue;
    SINK_DETAIL(sink, kAvSinkElements, "processEDID", "timingID=0x%04x", size | rate << 8);
    const u32 width = (size + 31u) * 8;
    const auto& shape = kShapes[rate >> 6];
    add_dmt_or_formula_timing(sink, "standard", Timing::Source::standard_code, width,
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
                                  Blanking::normal));
  }
}

void add_established_timings_3(PYXAVSink& sink, std::span<const u8, 6> bits) {
  using enum Blanking;
  static constexpr SizeAndRate kTimings[48] = {{1152, 864, 75},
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
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDDetailed",
              "established=%02x established1=%02x established2=%02x established3=%02x established4=%02x "
              "established5=%02x",
              bits[0], bits[1], bits[2], bits[3], bits[4], bits[5]);
  for_each_bit(bits, [&](u32 i) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDDetailed", "index=%d mask=%08x", i, 1u << i % 8);
    const SizeAndRate& timing = kTimings[i];
    sink.addElement(Timing::initWithFormula(timing.width, timing.height, timing.rate << 16,
                                            Timing::Source::established, supported_timing_formula(sink.data),
                                            timing.blanking));
  });
}
