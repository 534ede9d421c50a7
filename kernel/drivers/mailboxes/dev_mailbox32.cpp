#include "kernel/drivers/mailboxes/dev_mailbox32.h"

#include "chip/mailbox32.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/threads/wait.h"

KSQ_METHODS kMailbox32Methods[10] = {method<&Mailbox32::control>, _ksq_dev_bad_method,
                                     _ksq_dev_bad_method,         method<&Mailbox32::set_callback>,
                                     method<&Mailbox32::send>,    _ksq_dev_bad_method,
                                     _ksq_dev_bad_method,         _ksq_dev_bad_method,
                                     _ksq_dev_bad_method,         method<&Mailbox32::receive>};

namespace {
constexpr u64 registers_offset(Mailbox32::Side side) { return side * kMailbox32Stride; }

Mailbox32Interrupts outbox_not_empty_interrupt() {
  Mailbox32Interrupts interrupts;
  interrupts.outbox_not_empty = 1;
  return interrupts;
}
}  // namespace

KSQ_status Mailbox32::start() { return KSQ_dev_map_registers(this); }

KSQ_status Mailbox32::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT:
    case KSQ_DEV_RESET: return start();
    case KSQ_DEV_WAKE: wake(); return KSQ_ST_OK;
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE: return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kMailbox32Methods, selector, argument, result);
  }
}

KSQ_status Mailbox32::set_callback(KSQ_interrupt_handler callback, void* context) {
  if (side != outbox || !line) return KSQ_ST_BAD_STATE;
  KSQ_interrupt_attach(line, callback, context);
  return KSQ_interrupt_enable(line);
}

void Mailbox32::wake() {
  if (side == outbox && line) write(*this, Mailbox32EnabledInterrupts{outbox_not_empty_interrupt().word});
}

void Mailbox32::acknowledge() { write(*this, Mailbox32PendingInterrupts{outbox_not_empty_interrupt().word}); }

KSQ_status Mailbox32::send(u32 word, u32 timeout) {
  constexpr u32 kPause = 20;  // in microseconds
  for (u32 waited = 0; read<Mailbox32Status>(*this, registers_offset(side)).full; waited += kPause) {
    if (waited >= timeout) return KSQ_ST_TIMED_OUT;
    sleep_for(kPause);
  }
  write_release(*this, Mailbox32WriteData{word}, registers_offset(side));
  return KSQ_ST_OK;
}

KSQ_status Mailbox32::receive(u32* word) {
  if (read<Mailbox32Status>(*this, registers_offset(side)).empty) return KSQ_ST_EMPTY;
  *word = read<Mailbox32ReadData>(*this, registers_offset(side)).word;
  return KSQ_ST_OK;
}

void Mailbox32::start_remote_processor() {
  ProcessorControl run;
  run.on = 1;
  write_release(*this, run);
}
