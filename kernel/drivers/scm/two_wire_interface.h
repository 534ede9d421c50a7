// The controller of a two-wire bus that a sequencer uses. The sequencer transfers the data without this driver; the
// driver handles errors and lets the sequencer recover.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

struct TwoWireInterface : KSQ_dev_handle {
  constexpr TwoWireInterface(const RegisterWindow& window, u32 line);

  KSQ_status start();
  void reset();  // discards pending commands
  KSQ_status control(u32 selector, u64 argument, void* result);

 private:
  void switch_on();  // also used after a power loss
  void enable_interrupts(bool on);
  void handle_error_interrupt();

  const u32 line_;
  scm_recovery_handler recovery_ = nullptr;
  void* sequencer_ = nullptr;
};

extern const KSQ_dev_method kTwoWireInterfaceMethods[1];
constexpr TwoWireInterface::TwoWireInterface(const RegisterWindow& window, u32 line)
    : KSQ_dev_handle(window, kTwoWireInterfaceMethods), line_(line) {}
