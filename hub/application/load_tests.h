// Load tests that the host can start.
#pragma once
#include "hub/framework/services/registry.h"

// Periodically keeps a service's run loop busy.
class CpuLoadGenerator {
 public:
  // Both times are in microseconds.
  void start(ServiceRecord& service, u32 period, u32 duration, bool masks_interrupts);
  void stop();

 private:
  void spin();

  TimerRunLoopEventSource source_{};
  RunLoop* run_loop_ = nullptr;  // the run loop that is kept busy
  u64 duration_ = 0;
  bool masks_interrupts_ = false, is_set_up_ = false;
};

// Keeps the system's DRAM powered for some seconds.
class DramPowerHolder {
 public:
  static constexpr u32 kMaxHoldSeconds = 9;

  void init(RunLoop& run_loop);
  void hold(u32 after, u32 duration);  // both in seconds
  void request_dram();

 private:
  static void on_dram_ready(void* holder);
  void release_dram();

  TimerRunLoopEventSource start_{}, end_{};
  u32 duration_ = 0;
};

void HMX_test_pulse_monitor();  // blocks the run loops for a second
u64 HMX_measure_core_clock();   // returns the core's clock in hertz; masks interrupts for a millisecond
