// The coprocessor's control block, with settings of the core that must be restored after low-power states.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/protocol/register_frame.h"

struct ControlBlock : KSQ_dev_handle {
  union Control {
    static constexpr u64 offset = 0x15'0000;
    u64 word = 0;
    Bit64<37> disabled;
    Bit64<44> may_sleep;
  };

  KSQ_status map();  // may be called before start()
  KSQ_status start();
  void suspend(u32 state);
  void resume(u32 state);
  // Shorter forms of suspend and resume, for a core with retention: they let it sleep during a wait, but save nothing,
  // since it keeps its registers. Interrupts must be masked.
  void begin_wait() {
    if (!may_sleep_) set_sleep_bit(true);
  }
  void end_wait() {
    if (!may_sleep_) set_sleep_bit(false);
  }
  KSQ_status control(u32 selector, u64 argument, void* result);

  void enable_core(bool on);  // off: the core is powered down at its next wait
  // 1: the core may sleep while it waits, and then loses its state unless it has retention; 0 or all bits set: it stays
  // awake.
  void set_sleep_allowed(u32 on);
  bool may_sleep() const;
  void set_first_setting(u32 value);
  u32 first_setting() const;
  void set_second_setting(u32 value);
  u32 second_setting() const;
  void set_core_option(bool on);  // changes a control bit that only some core types have
  bool core_option() const;

  static constexpr u32 kStatusWordCount = 6;
  void read_status(u64* words) const;

 private:
  void write_sleep_bit(bool on);
  void set_sleep_bit(bool on) {
    modify<Control>(*this, [&](Control& control) { control.may_sleep = on; });
  }

  // The normal register values. suspend() and begin_wait() change the registers only temporarily.
  bool may_sleep_ = false, core_option_ = false;
  u32 first_setting_ = 0, second_setting_ = 0;
};

void _ksq_cjq_enable_core(bool on);
u32 _ksq_cjq_serror_filter(_ksq_thread_context* frame, u32 type);

// Platform::configure_devices() assigns these methods to KSQ_dev_cjq.
extern const KSQ_dev_method kControlBlockMethods[14];
extern ControlBlock KSQ_dev_cjq;
