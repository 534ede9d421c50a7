#include "soc/core/monitor/reset.h"

#include "soc/core/monitor/system.h"

namespace {

// What a reset leaves unknown gets a value that does not help a firmware that forgot to set it.
constexpr u64 kUnknown = 0x0BAD'0BAD'0BAD'0BAD;

constexpr u64 kEl1Masked = 0x3C5;  // EL1 with its own stack pointer, all interrupts masked

}  // namespace

void configure_core() {
  WRITE(vttbr_el2, soc::kMemory + soc::kTablesOffset);
  // A space of 40 bits, whose first level is two tables side by side
  WRITE(vtcr_el2, 24 | 1 << 6 | 1 << 8 | 1 << 10 | 3 << 12 | 2 << 16 | 1u << 31);
  WRITE(vpidr_el2, door.identification);
  WRITE(vmpidr_el2, 1u << 31);
  WRITE(cntfrq_el0, door.counter_frequency);
  WRITE(cnthctl_el2, 0);                 // the physical counter and timer belong to the PC
  WRITE(cptr_el2, 0x33FF);               // floating point belongs to the firmware
  WRITE(mdcr_el2, 1 << 6 | 1 << 5 | 6);  // the performance monitor is ours
  WRITE(pmccfiltr_el0, 0);               // count at EL1 only
  WRITE(pmcntenset_el0, kCycleCounter);
  WRITE(pmintenset_el1, kCycleCounter);
  WRITE(pmcr_el0, 1 | 1 << 6);
  // AArch64; trap implementation-defined and identification registers, secure-monitor calls and waits; take interrupts; translate
  WRITE(hcr_el2, 1ull << 31 | 1 << 20 | 1 << 19 | 1 << 16 | 1 << 13 | 1 << 5 | 1 << 4 | 1 << 3 | 1);
}

void reset_core() {
  door.restart = 0;
  for (u64& reg : door.registers) reg = kUnknown;
  door.registers[0] = door.argument;
  WRITE(sctlr_el1, 0x30D0'0800);
  WRITE(tcr_el1, 0);
  WRITE(mair_el1, 0);
  WRITE(cpacr_el1, 0);
  WRITE(ttbr0_el1, 0);
  WRITE(ttbr1_el1, 0);
  WRITE(vbar_el1, kUnknown);
  WRITE(sp_el0, kUnknown);
  WRITE(sp_el1, kUnknown);
  WRITE(tpidr_el0, kUnknown);
  WRITE(tpidrro_el0, kUnknown);
  WRITE(tpidr_el1, kUnknown);
  WRITE(elr_el2, door.entry);
  WRITE(spsr_el2, kEl1Masked);
  asm volatile("tlbi vmalls12e1; dsb sy; isb");
}
