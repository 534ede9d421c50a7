// Waits for a clear turn of the crown, which shows how the watch is worn. It uses a low frame rate until the crown
// moves.
#pragma once
#include "common/types.h"

enum MervaDetectionPhase : u8 { kMervaWaitingForMovement, kMervaCollectingSteps, kMervaInactive };
extern MervaDetectionPhase merva_detect_mode;
void merva_set_detect_mode(MervaDetectionPhase mode);

// Counts steps in both directions within windows of time. Of each window, it counts at most two steps in each
// direction, so that fidgeting is ignored.
class MervaTurnCounter {
 public:
  void add(s16 step, u64 now, bool filters, bool counts_both_directions);
  s16 sum(bool filters) const;  // `filters`: counts at most two steps per window and direction
  // Returns the steps for the orientation report, which may include steps that sum() ignores.
  s16 result(bool filters, bool counts_both_directions) const;

 private:
  struct Direction {
    s16 raw = 0, filtered = 0;
    s16 window = 0;
  };
  void close_window(Direction& direction, bool counts_both_directions);

  Direction directions_[2];  // forwards, backwards
  s16 total_ = 0;            // steps of all closed windows
  bool has_moved_ = false;
  u64 window_time_ = 0, last_ = 0;  // in microseconds
};

void merva_detection_add_step(s16 step, s32 speed);
void merva_orientation_tick();  // called for each frame
void merva_speed_reset();
void merva_detect_reset();
