// Creates timings from descriptors, codes, formulas and other timings.
#include "display/av/elements/timing.h"

Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initWithDetailedTiming(std::span<const u8, 18> from,
                                                                             u32 standard_type) {
  constexpr u32 kClockUnit = 10'000;
  // Reads the upper bits of a number whose lower bits are in another byte.
  const auto high = [&](u32 byte, u32 shift, u32 bits) { return from[byte] >> shift & ((1u << bits) - 1); };
  TimingRecord timing{};
  auto& [across, down] = timing.axes;
  const bool is_interlaced = from[17] & 0x80;
  timing.flags = is_interlaced ? TimingRecord::kInterlaced : 0u;
  timing.pixel_clock = (from[0] | from[1] << 8) * kClockUnit;

  across.active = from[2] | high(4, 4, 4) << 8;
  const u32 across_blank = from[3] | high(4, 0, 4) << 8;
  across.front_porch = from[8] | high(11, 6, 2) << 8;
  across.sync_width = from[9] | high(11, 4, 2) << 8;

  down.active = from[5] | high(7, 4, 4) << 8;
  u32 down_blank = from[6] | high(7, 0, 4) << 8;
  down.front_porch = high(10, 4, 4) | high(11, 2, 2) << 4;
  down.sync_width = high(10, 0, 4) | high(11, 0, 2) << 4;
  if (is_interlaced) {  // the descriptor contains the lines of one field, which is half a frame
    down.active *= 2;
    down.sync_width *= 2;
    down_blank = down_blank * 2 + 1;
    down.front_porch = down.front_porch * 2 + 1;
  }

  const auto complete = [](TimingAxis& axis, u32 blank) {
    if (axis.front_porch + axis.sync_width > blank) return false;
    axis.total = axis.active + blank;
    axis.back_porch = blank - axis.front_porch - axis.sync_width;
    return true;
  };
  if (!complete(across, across_blank) || !complete(down, down_blank)) return nullptr;

  const bool is_digital = from[17] & 0x10, is_separate = from[17] & 0x08;
  if (is_digital) {
    across.polarity = high(17, 1, 1);
    down.polarity = is_separate ? high(17, 2, 1) : high(17, 1, 1);
  }
  PYXAV::computeTimingRates(timing);
  return initWithData(timing, {.source = Source::descriptor, .standard_type = standard_type});
}

// Searches the table of standard monitor timings first, but only for sources that refer to this table. Then searches
// the timings that were calculated with the formula `standard`.
Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initWithFormula(u32 width, u32 height, u32 rate,
                                                                      Source source, Standard standard,
                                                                      Blanking blanking) {
  const auto look_up = [&](TimingTable table, Blanking its, TimingRecord& timing) {
    return PYXAV::lookupStandardTiming(static_cast<u32>(table), width, height, rate, timing, its);
  };
  TimingRecord timing{};
  const bool is_listed = source == Source::established || source == Source::standard_code;
  const bool is_found = (is_listed && look_up(TimingTable::dmt, blanking, timing)) ||
                        (standard == Standard::gtf && look_up(TimingTable::gtf, Blanking::normal, timing)) ||
                        (standard == Standard::cvt && look_up(TimingTable::cvt, blanking, timing));
  if (!is_found) return nullptr;
  return initWithData(timing, {.source = source, .standard_type = 1, .standard = standard});
}

Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initWithCEAShortID(u32 code, bool has_integer_rate) {
  constexpr u32 kCea = 2;
  const TimingOrigin origin{Source::cea_short_id, kCea, Standard::cea, code};
  TimingRecord timing = television_timing(code);
  auto element = initWithData(timing, origin);
  if (!element || !has_integer_rate || !element->isFractionalRate()) return element;
  timing.pixel_clock = static_cast<u32>((u64{timing.pixel_clock} * 1001 + 500) / 1000);
  PYXAV::computeTimingRates(timing);
  timing.axes[1].rate = element->syncRate(1);
  return initWithData(timing, origin);
}

Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initWithElement(const PYXAVVideoTimingElement& source) {
  auto element = make<PYXAVVideoTimingElement>(source.record_, source.origin_);
  element->colours_ = ZLKArray::withArray(*source.colours_);
  element->unsafe_colours_ = ZLKArray::withArray(*source.unsafe_colours_);
  element->compressed_colours_ = ZLKArray::withArray(*source.compressed_colours_);
  element->encodings_ = source.encodings_;
  element->is_preferred_ = source.is_preferred_;
  element->is_promoted_ = source.is_promoted_;
  element->score_flags_ = source.score_flags_;
  element->set_score(source.isReal() ? source.score() : 0);
  element->set_virtual(source.is_virtual());
  return element;
}

Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initDownstream(const PYXAVVideoTimingElement& source,
                                                                     const TimingAxis& across,
                                                                     u32 pixel_clock) {
  TimingRecord timing = source.record_;
  timing.axes[0] = across;
  timing.aspect_ratio = 0;
  timing.pixel_clock = pixel_clock;
  if (pixel_clock)
    PYXAV::computeTimingRates(timing);
  else
    timing.pixel_clock = PYXAV::pixelRate(timing);
  const auto like_source = initWithElement(source);
  const TimingOrigin origin{Source::descriptor, 0, Standard::none, source.ceaShortID()};
  auto element = make<PYXAVVideoTimingElement>(timing, origin);
  element->colours_ = like_source->colours_;
  element->unsafe_colours_ = like_source->unsafe_colours_;
  element->compressed_colours_ = like_source->compressed_colours_;
  element->encodings_ = source.encodings_;
  element->is_preferred_ = source.is_preferred_;
  element->is_promoted_ = source.is_promoted_;
  element->set_virtual(source.is_virtual());
  element->setScore(source.score_flags_);
  return element;
}

// Returns whether this is a timing for televisions. The first television format is also a monitor format, so it does
// not count.
bool PYXAVVideoTimingElement::isCEATiming() const {
  if (origin_.cea_short_id) return origin_.cea_short_id > 1;
  for (u32 code = 1; code <= standard_television_timings().size(); ++code) {
    const StandardTiming& timing = standard_television_timings()[code - 1];
    const bool is_interlaced = timing.flags & StandardTiming::kInterlaced;
    if (timing.across.active == axis(0).active && timing.down.active == axis(1).active &&
        timing.rate == syncRate(1) >> 16 && is_interlaced == isInterlaced() &&
        timing.aspect_ratio == record_.aspect_ratio)
      return code > 1;
  }
  return false;
}
