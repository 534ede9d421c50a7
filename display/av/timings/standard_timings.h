// The timings that the industry has agreed on: by their numbers, or by size and rate.
#pragma once
#include "display/av/link/link_record.h"
#include "display/av/timings/timing_tables.h"

enum class TimingTable : u32 { dmt = 1, gtf = 2, cvt = 3 };

// How much of a line is blank. A timing's sync tells it.
enum class Blanking : s32 { any = -1, other = 0, usual = 1, reduced = 2, reduced_more = 3 };
Blanking blanking_of(const TimingRecord& timing);

TimingRecord timing_record(const StandardTiming& timing);
// The same for those of televisions, whose pictures of 60 hertz come a thousandth slower.
TimingRecord television_record(u32 code);  // all zero: there is none

namespace PYXAV {
// Not interlaced. The rate has 16 bits behind the point; the timing gets just that one.
bool lookupStandardTiming(u32 table, u32 width, u32 height, u32 rate, TimingRecord& timing,
                          Blanking blanking);
}  // namespace PYXAV
