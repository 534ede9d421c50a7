// Calls a function at regular intervals, for a given number of times or until it is stopped.
#pragma once
#include "kernel/time/timer.h"
#include "neural/framework/objects/object.h"

class CTimerManager : public CObject {
 public:
  // The timer manager that represents the kernel's clock in the object tree. It is never started.
  static inline CTimerManager* rtosInstance = nullptr;
  using Callback = void (*)(u64 count, void* argument);  // called by an interrupt handler

  // `min_period` and `max_period` are in nanoseconds.
  CTimerManager(const char* name, CObject* parent, u32 min_period, u32 max_period, bool is_kernels_clock);
  ~CTimerManager() override;

  static constexpr int kForever = -1;
  void Start(u32 period, int count, Callback callback, void* argument);
  void Stop();
  static u64 CountGet() { return _ksq_timebase_now(); }
  void Info(PrintFunction out) const override;

 private:
  static void TimerIteration(void* timer);

  const u32 min_period_, max_period_;
  _ksq_timer_call call_{};
  Callback callback_ = nullptr;
  void* argument_ = nullptr;
  u64 count_ = 0;
  // Number of calls left before the timer stops; like the members above, only accessed with interrupts masked.
  int remaining_ = 0;
  bool is_started_ = false;
};
