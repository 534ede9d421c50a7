// The coprocessor's control block: registers of the core itself that are kept over low-power states.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/protocol/register_frame.h"
#include "kernel/threads/spinlock.h"

struct ControlBlock : KSQ_dev_handle {
  KSQ_status start();
  void suspend(u32 state);
  void resume(u32 state);
  KSQ_status control(u32 selector, u64 argument, void* result);

  void set_may_sleep(u32 on);  // the core may lose its state while it waits; all ones: no
  bool may_sleep();
  void set_first_setting(u32 value);
  u32 first_setting();
  void set_second_setting(u32 value);
  u32 second_setting();
  void set_core_option(bool on);  // only some core types have it
  bool core_option();

  static constexpr u32 kStatusWords = 6;
  void read_status(u64* words);  // for the crash log

 private:
  struct {
    u32 may_sleep, first_setting, second_setting;
    u8 core_option;
  } kept_{};
  _ksq_spinlock lock_;  // guards changes of the control register
  friend void _ksq_cjq_enable_core(bool on);
};

void _ksq_cjq_enable_core(bool on);
u32 _ksq_cjq_serror_filter(_ksq_thread_context* frame, u32 type);

// The platform's start gives the device its run.
extern const KSQ_dev_method kControlBlockMethods[14];
extern ControlBlock KSQ_dev_cjq;
