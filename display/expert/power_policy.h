// Selects the idle mode of the coprocessor. While a service needs the coprocessor, the lightest mode is used. Otherwise
// the mode depends on the time until the wake timer expires.
#pragma once
#include "kit/objects/collections.h"
#include "kit/services/service.h"

struct PowerPolicy {
  u32 mode_in_use = 2;      // a KSQ_platform_mode, used while a service needs the coprocessor
  u64 sleep_threshold = 0;  // the shortest time in microseconds for which deep sleep is worthwhile
  // If the wake timer expires within this time (microseconds), the coprocessor's power domain stays on.
  u64 gate_threshold = 0;

  u32 idle_mode(u64 wake_deadline, u64 now) const;  // both times are in microseconds
};

// The latest power events, which can be read from memory after a crash
class PowerTrace {
 public:
  enum Event : u32 { kHoldRequest = 1, kModeChange = 2 };
  void record(Event event, u64 first, u64 second, u64 third);

 private:
  struct Record {
    u64 time;
    u32 event;
    u64 arguments[3];
  };
  Record records_[64] = {};
  u32 next_ = 0;
};
