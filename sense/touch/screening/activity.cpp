#include "sense/touch/screening/activity.h"

#include <utility>

// Updates whether the glass is busy. While much of it is active, only strong touches count.
void track_activity(u32 now, s32 level, s32 value, ScreeningRecord& record) {
  constexpr s32 kBusy = 25, kCalm = 11;
  constexpr u32 kShortest = 2001;
  record.activity_level = level;
  if (level)
    record.quiet_since = 0;
  else if (!record.quiet_since)
    record.quiet_since = now;
  record.previous_activity = std::exchange(record.activity, static_cast<u8>(value));
  if (record.options & kForceBusyScreening || record.activity_level >= kBusy) {
    record.is_busy = 1;
    record.busy_since = now;
  } else if (record.activity_level < kCalm && (!record.busy_since || now - record.busy_since >= kShortest)) {
    record.is_busy = 0;
    record.busy_since = 0;
  }
}
