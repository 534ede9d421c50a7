// How the coprocessor idles. While any service needs it awake it only naps; otherwise that depends on how soon the wake
// timer is due.
#pragma once
#include "kit/objects/collections.h"
#include "kit/services/service.h"

struct PowerPolicy {
  u32 mode_in_use = 2;      // KSQ_platform_mode, while somebody needs the coprocessor
  u64 sleep_threshold = 0;  // microseconds: from here on it is worth sleeping
  u64 gate_threshold = 0;   // below, only a nap with its power domain on

  u32 idle_mode(u64 wake_deadline, u64 now) const;  // microseconds
};

// The last events, for whoever looks into a crashed image's memory.
class PowerTrace {
 public:
  enum Event : u32 { kRequest = 1, kMode = 2 };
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
