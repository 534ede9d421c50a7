// Finds industry-standard timings by their number, or by size and rate.
#pragma once
#include "display/av/link/link_record.h"
#include "display/av/timings/timing_tables.h"

enum class TimingTable : u32 { dmt = 1, gtf = 2, cvt = 3 };

// The length of the blanking. It follows from width and polarity of the sync pulses.
enum class Blanking : s32 { any = -1, nonstandard = 0, normal = 1, reduced = 2, reduced_v2 = 3 };
Blanking classify_blanking(const TimingRecord& timing);

TimingRecord timing_record(const StandardTiming& timing);
// Returns a television timing. Rates of 60 Hz are reduced by 0.1 %.
TimingRecord television_timing(u32 code);  // all zeros if there is none

namespace PYXAV {
// Finds a progressive timing by its size and its rate, which is compared in whole Hz. `rate` has 16 fractional bits and
// replaces the rate of the timing that was found.
bool lookupStandardTiming(u32 table, u32 width, u32 height, u32 rate, TimingRecord& timing,
                          Blanking blanking);
}  // namespace PYXAV
