// The result that the continuous heart-rate algorithm produces every five seconds, for the scheduler and the host.
#pragma once
#include "sense/heart_rate/results/variance_tracker.h"
#include "sense/platform/timebase.h"

#pragma pack(push, 1)
struct ArbiterResult {
  enum Kind : u8 { kUncertainResult = 0, kWatchIsWornResult = 4, kNone = 7 };
  enum Flags : u32 {  // in addition to SampleBinFlags
    kWeakSignal = 0x100,
    kMotion = 0x200,
    kUnreliableBeats = 0x400,  // kUnreliableBeats and kIrregular are only set in the second generation
    kIrregular = 0x800
  };

  u8 kind = kNone;
  u64 time = 0, elapsed = 0;
  u8 heart_rate = 0;
  // 255: `heart_rate` is the most reliable estimate of the past five seconds; 0: no estimate was reliable.
  u8 best = 0;
  u8 confidence = 0;  // 0 to 255
  u8 valid = 0;
  u32 flags = 0;
  u16 variability = 0;  // variation between beats, in milliseconds; 0: not measured
  // Largest variance of the acceleration within the last fifteen seconds, in 1/2^24 g^2.
  u32 spread = 0;
  u8 motion_count = 0;  // number of half seconds with motion since the previous result
  u8 wear_score = 0;
};
#pragma pack(pop)
static_assert(sizeof(ArbiterResult) == 33);

// The data at the end of a five-second window.
struct ResultWindow {
  const VarianceTracker& tracker;
  u32 tracker_flags;
  const HeartRateEstimate& latest;  // used if no estimate in the window was reliable
  u64 start, end;                   // times of the algorithm's start and of the window's end
  u32 sample_flags;                 // SampleBinFlags
  bool is_strong;                   // whether the signal is strong
  u8 motion_count, wear_score;
  u8 min_confidence;  // confidence that a result needs to become a kWatchIsWornResult, 0 to 255
};
ArbiterResult result_for_window(const ResultWindow& window);

// Returns whether a result continues the series of the previous one, which came `interval` earlier. Results normally
// follow every five seconds; a single missing one does not end the series.
inline bool continues_previous_result(u64 interval) {
  return interval >= 3 * sensing_second / 10 && interval <= 102 * sensing_second / 10;
}
