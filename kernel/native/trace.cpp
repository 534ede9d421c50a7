// Replaces the kernel's trace in unit tests, where it is always off.
#include <cstdlib>

#include "kernel/core/interrupts.h"
#include "kernel/host/kdebug.h"
#include "kernel/trace/accounts.h"

CpuTimeAccounts _ksq_accounts;
u8 _ksq_pulvo_active = 0;
u8 _ksq_pulvo_times_interrupts = 0;
void _ksq_pulvo_switched(const _ksq_thread*) {}
void _ksq_pulvo_account_and_switch(const _ksq_thread*, u64) {}
void _ksq_pulvo_trace_and_switch(const _ksq_thread*, u64) {}
void _ksq_pulvo_begin_wait() {}
void _ksq_pulvo_interrupt_timing_start(u32) {}
void _ksq_pulvo_interrupt_timing_stop(u32) {}

ContextRunTimes* _ksq_pulvo_thread_init() {
  return static_cast<ContextRunTimes*>(std::calloc(1, sizeof(ContextRunTimes)));
}
void _ksq_pulvo_start_up_adopted() {}
void _ksq_pulvo_thread_ended(const ContextRunTimes*) {}
void KSQ_pulvo_trace_buffer_add_bytes(std::span<const u8>) {}
const KdebugEvent* _ksq_kdebug_record(u32, u32, u64, u64, u64, u64, u64) { return nullptr; }
