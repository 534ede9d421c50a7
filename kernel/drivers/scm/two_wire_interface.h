// The controller of a two-wire bus behind a sequencer, which moves the words by itself. This hears of its errors and
// has the sequencer recover.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

struct TwoWireInterface : KSQ_dev_handle {
  constexpr TwoWireInterface(const RegisterWindow& window, u32 line);

  KSQ_status start();
  void reset();  // drops what the controller still has to do
  KSQ_status control(u32 selector, u64 argument, void* result);

 private:
  void switch_on();  // also after it was without power
  void listen(bool on);
  void serve_error();

  const u32 line_;
  scm_recovery recovery_ = nullptr;
  void* sequencer_ = nullptr;
};

extern const KSQ_dev_method kTwoWireInterfaceMethods[1];
constexpr TwoWireInterface::TwoWireInterface(const RegisterWindow& window, u32 line)
    : KSQ_dev_handle(window, kTwoWireInterfaceMethods), line_(line) {}
