// The rings in which the firmware tells the host something, and the bell for it.
#pragma once
#include "gpu/memory/init_data.h"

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

// Of a ring that the host also reads by itself: rung when that is urgent, and not again before it has read something.
class RingBell {
 public:
  void ring_if(bool is_urgent, u32 read) {
    if (!is_urgent) {
      read_at_last_ = kNone;
    } else if (read != read_at_last_) {
      read_at_last_ = read;
      ring_host();
    }
  }

 private:
  static constexpr u32 kNone = ~u32{0};
  u32 read_at_last_ = kNone;
};
