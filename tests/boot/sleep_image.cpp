// Repeatedly enters the kind of sleep that the test selects.
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/memory/cache.h"
#include "tests/boot/probe.h"

namespace {
u32 power_down() {
  if (!_ksq_arch_hibernate()) return 0;
  _ksq_dcache_clean_whole();
  _ksq_arch_power_down();
}
}  // namespace

int main() {
  const InterruptGuard masked;
  for (;;) {
    const Sleep how = scenario<Sleep>();
    u32 result;
    report(kGoing);
    const bool preserved = preserves_registers(
        [&] { result = how == Sleep::waiting ? _ksq_arch_wait_for_interrupt() : power_down(); });
    report(kPreserved, preserved);
    report(kReturned, result);
  }
}
