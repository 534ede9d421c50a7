// Simulates a core that runs a thread with interrupts enabled. To simulate an interrupt handler, tests call
// native_run_handler, or set native_interrupts_enabled and native_thread_context to false.
#include "kernel/native/interrupts.h"

#include "kernel/core/interrupts.h"
#include "kernel/native/hooks.h"
#include "kernel/native/stopped.h"
#include "kernel/scheduler/spinlock.h"

bool native_interrupts_enabled = true;
bool native_thread_context = true;

void native_run_handler(const std::function<void()>& handler) {
  struct Context {
    Context() { native_interrupts_enabled = native_thread_context = false; }
    ~Context() {
      native_interrupts_enabled = were_enabled;
      native_thread_context = true;
    }
    const bool were_enabled = native_interrupts_enabled;
  } const context;
  handler();
  native_thread_context = true;
  if (native_after_handler) native_after_handler();
}

bool KSQ_are_interrupts_enabled() { return native_interrupts_enabled; }
void _ksq_mask_irq() { native_interrupts_enabled = false; }
void _ksq_unmask_irq() {
  native_interrupts_enabled = true;
  if (native_when_unmasked) native_when_unmasked();
}
bool KSQ_arch_in_thread_context() { return native_thread_context; }
void _ksq_spinlock_not_held() { throw Stopped("spinlock not held"); }
