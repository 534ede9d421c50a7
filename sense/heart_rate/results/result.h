// What the continuous heart-rate algorithm finds every five seconds, as the scheduler reads it, and the host.
#pragma once
#include "sense/heart_rate/results/variance_tracker.h"
#include "sense/platform/timebase.h"

#pragma pack(push, 1)
struct ArbiterResult {
  enum Kind : u8 { kResult = 0, kWornResult = 4, kNone = 7 };
  enum Flags : u32 {  // besides SampleBinFlags
    kWeakSignal = 0x100,
    kMotion = 0x200,
    kPoorBeats = 0x400,  // these two only the second generation tells
    kIrregular = 0x800
  };

  u8 kind = kNone;
  u64 time = 0, elapsed = 0;
  u8 heart_rate = 0;
  u8 best = 0;        // 255: the best of its window
  u8 confidence = 0;  // of 255
  u8 valid = 0;
  u32 flags = 0;
  u16 variability = 0;  // from beat to beat, milliseconds; 0: nobody measures it
  u32 spread = 0;       // the most motion, in 1/2^24
  u8 motion_count = 0;  // half seconds with motion
  u8 wear_score = 0;
};
#pragma pack(pop)
static_assert(sizeof(ArbiterResult) == 33);

// What is known when five seconds are over.
struct ResultWindow {
  const VarianceTracker& tracker;
  u32 tracker_flags;
  const HeartRateEstimate& latest;  // told if none was the best
  u64 start, end;                   // since the algorithm began, and now
  u32 sample_flags;                 // SampleBinFlags
  bool is_strong;                   // the signal
  u8 motion_count, wear_score;
  u8 least_confidence;  // of 255, of a result that shows that somebody wears the watch
};
ArbiterResult result_of(const ResultWindow& window);

// Whether a result comes so long after the last one that both tell of the same time.
inline bool belongs_to_last(u64 interval) {
  return interval >= 3 * sensing_second / 10 && interval <= 102 * sensing_second / 10;
}
