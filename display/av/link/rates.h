// Calculates the rates of a timing from its clock and size, and the data rate that a link needs for it.
#pragma once
#include "display/av/link/link_record.h"

constexpr u32 kLastEncodingWithKnownRate = 14;  // the data rate of higher encodings is unknown

namespace PYXAV {
void computeTimingRates(TimingRecord& timing);
void completeTimingTotals(TimingRecord& timing);  // calculates the totals and the rates

// Returns the timing's pixel clock in Hz. If `timing.pixel_clock` is 0, the clock is calculated from the frame rate.
// Calculated clocks that do not fit into 32 bits become the highest number, so that they exceed every display's limits.
u32 pixelRate(const TimingRecord& timing);
u64 linkCharacterRate(const VideoLinkData& link);

constexpr u32 round_rate_to_hertz(u32 rate) { return (rate + 0x8000) & ~0xFFFFu; }
}  // namespace PYXAV
