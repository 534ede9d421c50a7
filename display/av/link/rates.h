// How the rates of a timing follow from its clock and its sizes, and what they need of a link.
#pragma once
#include "display/av/link/link_record.h"

constexpr u32 kLastEncoding = 14;  // the need of those beyond is not known

namespace PYXAV {
void computeTimingRates(TimingRecord& timing);
void completeTimingTotals(TimingRecord& timing);  // and the rates

u32 pixelRate(const TimingRecord& timing);  // its clock; if it has none, what follows from the rate of frames
u64 linkCharacterRate(const VideoLinkData& link);

constexpr u32 rounded_rate(u32 rate) { return (rate + 0x8000) & ~0xFFFFu; }
}  // namespace PYXAV
