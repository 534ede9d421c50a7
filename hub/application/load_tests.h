// What the host does to the image to see how it bears it.
#pragma once
#include "hub/framework/services/registry.h"

// Keeps the run loop of some service busy, again and again.
class LoadSpinner {
 public:
  void start(ServiceRecord& service, u32 period, u32 duration, bool masks_interrupts);  // microseconds
  void stop();

 private:
  void spin();

  TimerRunLoopEventSource source_{};
  RunLoop* run_loop_ = nullptr;  // which is loaded
  u64 duration_ = 0;
  bool masks_interrupts_ = false, is_set_up_ = false;
};

// Keeps the system's DRAM powered for some seconds.
class DramHolder {
 public:
  static constexpr u32 kLongest = 9;  // seconds

  void init(RunLoop& run_loop);
  void hold(u32 after, u32 duration);  // seconds
  void hold_now();

 private:
  static void keep(void* holder);
  void let_go();

  TimerRunLoopEventSource start_{}, end_{};
  u32 duration_ = 0;
};

void HMX_test_pulse();         // for a second the run loops need not answer
u64 HMX_measure_core_clock();  // hertz; masks interrupts for a millisecond
