#include "kernel/drivers/scm/two_wire_interface.h"

#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"

KSQ_METHODS kTwoWireInterfaceMethods[1] = {method<&TwoWireInterface::control>};

namespace {
union TwoWireEnable {
  static constexpr u64 offset = 0x10;
  u32 word = 0;
  Bit32<31> on;
};
using Status = WordRegister<0x14>;  // writing 1 clears a bit
using Mask = WordRegister<0x18>;
union TwoWireControl {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Field32<9, 10> reset_fifos;
  Field32<8, 11> start;  // releases the bus, resets the FIFOs and switches the controller on
};
constexpr u32 kErrorInterrupts = 0x6A0'0040;  // timeouts, bus errors and missing acknowledgements
}  // namespace

KSQ_status TwoWireInterface::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  KSQ_interrupt_attach(
      line_, [](void* self) { static_cast<TwoWireInterface*>(self)->handle_error_interrupt(); }, this);
  ignore(KSQ_interrupt_enable(line_));
  switch_on();
  return KSQ_ST_OK;
}

void TwoWireInterface::switch_on() {
  // Commands of a previous run of the image may still be in the FIFOs.
  modify<TwoWireControl>(*this, [](TwoWireControl& control) { control.start = 15; });
  TwoWireEnable enable;
  enable.on = 1;
  write(*this, enable);
}

void TwoWireInterface::reset() {
  modify<TwoWireControl>(*this, [](TwoWireControl& control) { control.reset_fifos = 3; });
  write(*this, read<Status>(*this));
}

void TwoWireInterface::enable_interrupts(bool on) { write(*this, Mask{on ? kErrorInterrupts : 0}); }

void TwoWireInterface::handle_error_interrupt() {
  if (recovery_) return recovery_(sequencer_);  // also resets this device
  reset();
}

KSQ_status TwoWireInterface::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP: return KSQ_ST_OK;
    case KSQ_DEV_RESET: reset(); return KSQ_ST_OK;
    case KSQ_DEV_IDLE: enable_interrupts(false); return KSQ_ST_OK;
    case KSQ_DEV_WAKE:
      switch_on();
      enable_interrupts(true);
      return KSQ_ST_OK;
    case KSQ_SCM_CALL_RECOVERY:
      sequencer_ = result;
      recovery_ = reinterpret_cast<scm_recovery_handler>(argument);
      return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kTwoWireInterfaceMethods, selector, argument, result);
  }
}
