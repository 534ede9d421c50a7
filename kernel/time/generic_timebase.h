// The kernel's clock: the core's counter plus an offset.
#pragma once
#include "kernel/core/generic_timer.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/time/tick_rate.h"

struct Timebase : KSQ_dev_handle {
  constexpr Timebase();

  KSQ_status start();
  KSQ_status control(u32 selector, u64 argument, void* result);

  u64 now() const { return read_counter() + offset; }  // in ticks
  void set_time(u64 ticks);
  u64 to_microseconds(u64 ticks) const { return rate.to_microseconds(ticks); }
  u64 to_ticks(u64 microseconds) const { return rate.to_ticks(microseconds); }

  struct Methods {
    static constexpr DeviceMethod<3, u64()> now{};
    static constexpr DeviceMethod<4, KSQ_status(u64 ticks)> set_time{};
  };

  void set_rate(TickRate now) {
    rate = now;
    max_direct_delay = 0;
  }

  // The longest delay in microseconds that timer calls can pass to the decrementer directly, because the decrementer
  // has the same tick rate as the clock and can count the delay in one step. 0: the rates differ or were not compared
  // yet.
  u64 max_direct_delay = 0;
  TickRate rate{};
  u64 offset = 0;
  u64 suspended_at = 0;
};
enum : u32 { KSQ_TIMEBASE_SET_FREQUENCY = 61 };

extern const KSQ_dev_method kTimebaseMethods[7];
constexpr Timebase::Timebase() : KSQ_dev_handle({}, kTimebaseMethods) {}

extern Timebase KSQ_DEV_TIMEBASE;

u64 KSQ_timebase_get_time(KSQ_dev_handle* timebase);  // in microseconds
