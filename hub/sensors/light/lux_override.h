// Light that tests play instead of what is measured: records, each with its delay after the one before it.
#pragma once
#include "common/value_ring.h"
#include "hub/framework/run_loops/run_loop.h"

class LuxOverride {
 public:
  struct Record {
    u32 id;
    float lux;    // 65535: what is measured counts again
    float delay;  // seconds
    u32 unused;
  };

  void attach(RunLoop& run_loop);
  bool add(const Record& record);  // false: too many wait

  bool is_active() const { return is_active_; }
  float lux() const { return current_.lux; }

 private:
  void play();  // the one whose delay has passed
  void apply(const Record& record);
  void apply_next();

  ValueRing<Record, 63> waiting_;
  TimerRunLoopEventSource timer_{};
  Record current_{};
  bool is_active_ = false;
};
