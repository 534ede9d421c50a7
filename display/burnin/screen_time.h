// For how long the panel has been on in its life. The sum travels with the history that the host keeps.
#pragma once
#include "common/types.h"

struct ScreenTimeRecord {  // for the host
  u32 version, reserved0;
  u8 reserved1, is_running, reserved2[6];
  u64 start;  // ticks; of the interval that goes on
  u64 seconds;
};
static_assert(sizeof(ScreenTimeRecord) == 32);

class ScreenTime {
 public:
  void start();  // of an interval; again is no matter
  void stop();
  u64 seconds() const;
  ScreenTimeRecord record() const {
    return {.version = 1, .is_running = started_ != 0, .start = started_, .seconds = seconds()};
  }
  void restore(u64 seconds);  // as the host has saved them: before this start, or since then

 private:
  u64 before_ = 0;            // seconds
  bool is_restored_ = false;  // they are known
  u64 ticks_ = 0;             // of all intervals that are over
  u64 started_ = 0;           // 0: it is off
};
