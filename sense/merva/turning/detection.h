// Waits for the crown to be turned clearly, which tells how the watch is worn: first with few frames, and with many once
// it moves.
#pragma once
#include "common/types.h"

enum MervaDetectMode : u8 { kMervaWaiting, kMervaCollecting, kMervaInactive };
extern MervaDetectMode merva_detect_mode;
void merva_set_detect_mode(MervaDetectMode mode);

// Steps in both directions, as counted by a window of time: whoever fidgets gets no further than two steps in each.
class MervaTurnCounter {
 public:
  void add(s16 step, u64 now, bool filters, bool counts_both_ways);
  s16 sum(bool filters) const;                            // of what counts
  s16 result(bool filters, bool counts_both_ways) const;  // as it is reported

 private:
  struct Direction {
    s16 raw = 0, filtered = 0;
    s16 window = 0;
  };
  void close_window(Direction& direction, bool counts_both_ways);

  Direction directions_[2];  // forward, back
  s16 total_ = 0;            // of closed windows
  bool has_moved_ = false;
  u64 window_time_ = 0, last_ = 0;  // microseconds
};

void merva_detection_add(s16 step, s32 speed);
void merva_orientation_tick();  // with each frame
void merva_speed_reset();
void merva_detect_reset();
