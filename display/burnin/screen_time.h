// For how long the panel has been on in its life. The sum travels with the history that the host keeps.
#pragma once
#include "common/types.h"

class ScreenTime {
 public:
  void start();  // of an interval; again is no matter
  void stop();
  u64 seconds() const;
  void add(u64 seconds) { before_ += seconds; }  // from before this start

 private:
  u64 before_ = 0;   // seconds
  u64 ticks_ = 0;    // of all intervals that are over
  u64 started_ = 0;  // 0: it is off
};
