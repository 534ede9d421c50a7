// Measures for how long the panel has been on during its life. The sum is saved together with the history that the host
// stores.
#pragma once
#include "common/types.h"

struct ScreenTimeRecord {  // record for the host
  u32 version, reserved0;
  u8 reserved1, is_running, reserved2[6];
  u64 start;  // start of the current interval in ticks
  u64 seconds;
};
static_assert(sizeof(ScreenTimeRecord) == 32);

class ScreenTime {
 public:
  void start();  // starts an interval, unless one is active
  void stop();
  u64 seconds() const;
  ScreenTimeRecord record() const {
    return {.version = 1, .is_running = started_ != 0, .start = started_, .seconds = seconds()};
  }
  void restore(u64 seconds);  // adds the seconds that the host has saved; may be called at any time

 private:
  u64 before_ = 0;            // time that the host has saved, in seconds
  bool is_restored_ = false;  // whether the saved time is known
  u64 ticks_ = 0;             // duration of all completed intervals
  u64 started_ = 0;           // start of the current interval in ticks; 0: the panel is off
};
