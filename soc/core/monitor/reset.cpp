#include "soc/core/monitor/reset.h"

#include "soc/core/monitor/system.h"

namespace {

constexpr u64 kUndefinedValue = 0x0BAD'0BAD'0BAD'0BAD;

constexpr u64 kEl1StatusWithInterruptsMasked = 0x3C5;  // EL1 with its own stack pointer

// Bits of HCR_EL2, which selects what the monitor controls instead of the firmware.
constexpr u64 kHcrTranslate = 1 << 0, kHcrRouteInterrupts = 1 << 3 | 1 << 4 | 1 << 5;
constexpr u64 kHcrTrapWaits = 1 << 13, kHcrTrapIdentification = 1 << 16, kHcrTrapMonitorCalls = 1 << 19;
constexpr u64 kHcrTrapImplementationDefined = 1 << 20, kHcrAArch64 = 1u << 31;
// Trap the instructions that maintain caches and translations, and writes to the registers that control translation.
constexpr u64 kHcrTrapCacheMaintenance = 0x1F << 22;

// Fields of VTCR_EL2, which configures the second translation stage. Value 2 means 40 physical address bits.
constexpr u64 kPhysicalAddressBitCount = 40, kVtcrPhysicalAddressBits = 2 << 16;
constexpr u64 kVtcrStartLevel1 = 1 << 6, kVtcrReserved = 1u << 31;
constexpr u64 kVtcrCachedTables = 1 << 8 | 1 << 10 | 3 << 12;

// Fills registers that are undefined after a reset with a value that exposes firmware which does not set them.
void fill_undefined_registers() {
  for (u64& reg : shared.registers) reg = kUndefinedValue;
  WRITE(vbar_el1, kUndefinedValue);
  WRITE(sp_el0, kUndefinedValue);
  WRITE(sp_el1, kUndefinedValue);
  WRITE(tpidr_el0, kUndefinedValue);
  WRITE(tpidrro_el0, kUndefinedValue);
  WRITE(tpidr_el1, kUndefinedValue);
  WRITE(elr_el1, kUndefinedValue);
  WRITE(spsr_el1, kUndefinedValue);
  WRITE(esr_el1, kUndefinedValue);
  WRITE(far_el1, kUndefinedValue);
  WRITE(par_el1, kUndefinedValue);
  WRITE(contextidr_el1, kUndefinedValue);
  asm volatile(
      ".arch_extension simd\n"
      ".irp n, 0,1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31\n"
      "dup v\\n\\().2d, %0\n"
      ".endr" ::"r"(kUndefinedValue));
}

}  // namespace

void configure_core() {
  WRITE(vttbr_el2, soc::kMemoryAddress + soc::kTranslationTablesOffset);
  // The translation starts at level 1, with two adjacent tables, since one table only covers 39 address bits.
  WRITE(vtcr_el2, (64 - kPhysicalAddressBitCount) | kVtcrPhysicalAddressBits | kVtcrStartLevel1 |
                      kVtcrCachedTables | kVtcrReserved);
  WRITE(vmpidr_el2, 1u << 31);
  WRITE(cnthctl_el2, 0);                 // traps accesses to the simulated physical counter and timer
  WRITE(cptr_el2, 0x33FF);               // the firmware may use floating point
  WRITE(mdcr_el2, 1 << 6 | 1 << 5 | 6);  // only the monitor may use the performance counters
  WRITE(pmccfiltr_el0, 0);               // the cycle counter does not count the monitor's instructions
  WRITE(pmcntenset_el0, kCycleCounterBit);
  WRITE(pmintenset_el1, kCycleCounterBit);
  WRITE(pmcr_el0, 1 | 1 << 6);
}

void reset_core() {
  shared.restart = 0;
  fill_undefined_registers();
  shared.registers[0] = shared.argument;
  WRITE(vpidr_el2, shared.identification);
  WRITE(cntfrq_el0, shared.counter_frequency);
  WRITE(hcr_el2, kHcrAArch64 | kHcrTrapImplementationDefined | kHcrTrapMonitorCalls | kHcrTrapIdentification |
                     kHcrTrapWaits | kHcrRouteInterrupts | kHcrTranslate |
                     (shared.has_cache ? kHcrTrapCacheMaintenance : 0));
  WRITE(sctlr_el1, 0x30D0'0800);
  WRITE(tcr_el1, 0);
  WRITE(mair_el1, 0);
  WRITE(cpacr_el1, 0);
  WRITE(ttbr0_el1, 0);
  WRITE(ttbr1_el1, 0);
  WRITE(fpcr, 0);
  WRITE(fpsr, 0);
  WRITE(elr_el2, shared.entry);
  WRITE(spsr_el2, kEl1StatusWithInterruptsMasked);
  asm volatile("tlbi vmalls12e1; dsb sy; isb");
}
