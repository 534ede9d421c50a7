// The rings in which the firmware tells the host something, and the bell for it.
#pragma once
#include "gpu/startup/init_data.h"

u32 current_context();  // a GpuContext
u64 now();              // ticks, as the host counts them

// The rings for one writer at a time. Who has interrupts masked is alone already, unless he has interrupted a writer.
class RingTurn {
 public:
  RingTurn();
  ~RingTurn();
  RingTurn(const RingTurn&) = delete;

  bool may_wait() const { return !is_alone_; }
  explicit operator bool() const { return has_it_; }

 private:
  bool is_alone_, has_it_;
};

void publish(GpuRing& ring, u32 write);  // what was written before it
void ring_host();
