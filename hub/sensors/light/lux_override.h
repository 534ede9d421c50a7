// Simulated light for tests, used instead of the measured light: a list of records, each with a delay after the
// previous one.
#pragma once
#include "common/value_ring.h"
#include "hub/framework/run_loops/run_loop.h"

class LuxOverride {
 public:
  struct Record {
    u32 id;
    float lux;    // 65535: ends the simulation
    float delay;  // in seconds
    u32 unused;
  };

  void attach(RunLoop& run_loop);
  bool add(const Record& record);  // returns false if too many records are waiting

  bool is_active() const { return is_active_; }
  float lux() const { return current_.lux; }

 private:
  void apply_due_record();  // applies the record whose delay has passed
  void apply(const Record& record);
  void apply_pending_overrides();

  ValueRing<Record, 63> waiting_;
  TimerRunLoopEventSource timer_{};
  Record current_{};
  bool is_active_ = false;
};
