#include "kernel/core/wait.h"

#include "kernel/core/cpu.h"

u32 _ksq_wait_entries, _ksq_wait_lost_state;

namespace {
void wait() { asm volatile("dsb sy\n wfi" ::: "memory"); }
}  // namespace

void (*_ksq_platform_wait_for_interrupt)() = wait;

bool _ksq_arch_wait_for_interrupt() {
  if (!_ksq_arch_has_retention()) {
    _ksq_platform_wait_for_interrupt();
    return false;
  }
  ++_ksq_wait_entries;
  if (!_ksq_arch_wait_for_interrupt_retention()) [[likely]]
    return false;
  ++_ksq_wait_lost_state;
  _ksq_arch_configure_cpu();
  return true;
}

void _ksq_arch_power_down() { _ksq_arch_dead_loop(); }

void _ksq_arch_dead_loop() {
  for (;;) wait();
}
