/*
 * Converts between the pixel clock of a timing and its line and frame rates, and scales the clock
 * by the bits per pixel to get the data rate of a link. The rates depend on the totals, so they
 * must be computed again when a size or the clock changes.
 */
#include "display/av/link/rates.h"

#include <algorithm>

#include "display/av/link/colours.h"

void PYXAV::computeTimingRates(TimingRecord& timing) {
  auto& [horizontal, vertical] = timing.axes;
  const u64 clock = u64{timing.pixel_clock} << 16;
  const u64 line = (horizontal.pixel_repetition + 1) * horizontal.total;
  const u64 frame = static_cast<u32>(line * vertical.total);
  // Adding half of the divisor, `line * 500`, rounds to the nearest value; the factor 1000 turns
  // Hz into kHz. A total of 0 gives a rate of 0 instead of a division by zero.
  horizontal.rate = line ? static_cast<u32>((line * 500 + clock) / (line * 1000)) : 0;
  vertical.rate = frame ? static_cast<u32>((clock + frame / 2) / frame) : 0;
  if (timing.is_interlaced()) vertical.rate *= 2;
}

void PYXAV::completeTimingTotals(TimingRecord& timing) {
  for (TimingAxis& axis : timing.axes)
    axis.total = axis.active + axis.sync_width + axis.back_porch + axis.front_porch;
  computeTimingRates(timing);
}

u32 PYXAV::pixelRate(const TimingRecord& timing) {
  if (timing.pixel_clock) return timing.pixel_clock;
  const auto& [horizontal, vertical] = timing.axes;
  u64 clock = (u64{vertical.total} * horizontal.total * vertical.rate) >> 16;
  clock /= u64{horizontal.pixel_repetition} + 1;
  if (timing.is_interlaced()) clock /= 2;
  return static_cast<u32>(std::min<u64>(clock, ~0u));
}

u64 PYXAV::linkCharacterRate(const VideoLinkData& link) {
  constexpr u32 kWholePixel = 24;
  const auto bits = [&]() -> u64 {
    const u64 depth = link.colour.depth;
    switch (link.colour.encoding) {
      case kEncodingRgb:
      case kEncoding444:
      case kEncodingDolby444:
      case kEncodingDolbyRgb: return depth * 3;
      case kEncoding420: return depth * 3 / 2;
      case kEncoding422:
      case kEncodingGrgbEvenBlue:
      case kEncodingGrgbEvenRed: return depth * 2;
      default: return kWholePixel;
    }
  };
  // Multiplies before dividing, so that 30 bits per pixel do not shrink to a factor of 1.
  // Encodings without a case yield the pixel rate itself, as 24 / 24 = 1.
  return bits() * pixelRate(link.timing) / kWholePixel;
}
