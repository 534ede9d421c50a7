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
  WRITE_SYSTEM_REGISTER(vbar_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(sp_el0, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(sp_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(tpidr_el0, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(tpidrro_el0, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(tpidr_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(elr_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(spsr_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(esr_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(far_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(par_el1, kUndefinedValue);
  WRITE_SYSTEM_REGISTER(contextidr_el1, kUndefinedValue);
  asm volatile(
      ".arch_extension simd\n"
      ".irp n, 0,1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31\n"
      "dup v\\n\\().2d, %0\n"
      ".endr" ::"r"(kUndefinedValue));
}

}  // namespace

void configure_core() {
  WRITE_SYSTEM_REGISTER(vttbr_el2, soc::kEmulatorMemoryAddress + soc::kTranslationTablesOffset);
  // The translation starts at level 1, with two adjacent tables, since one table only covers 39 address bits.
  WRITE_SYSTEM_REGISTER(vtcr_el2, (64 - kPhysicalAddressBitCount) | kVtcrPhysicalAddressBits |
                                      kVtcrStartLevel1 | kVtcrCachedTables | kVtcrReserved);
  WRITE_SYSTEM_REGISTER(vmpidr_el2, 1u << 31);
  WRITE_SYSTEM_REGISTER(cnthctl_el2, 0);    // traps accesses to the simulated physical counter and timer
  WRITE_SYSTEM_REGISTER(cptr_el2, 0x33FF);  // the firmware may use floating point
  WRITE_SYSTEM_REGISTER(mdcr_el2, 1 << 6 | 1 << 5 | 6);  // only the monitor may use the performance counters
  WRITE_SYSTEM_REGISTER(pmccfiltr_el0, 0);  // the cycle counter does not count the monitor's instructions
  WRITE_SYSTEM_REGISTER(pmcntenset_el0, kCycleCounterBit);
  WRITE_SYSTEM_REGISTER(pmintenset_el1, kCycleCounterBit);
  WRITE_SYSTEM_REGISTER(pmcr_el0, 1 | 1 << 6);
}

void reset_core() {
  shared.restart = 0;
  fill_undefined_registers();
  shared.registers[0] = shared.argument;
  WRITE_SYSTEM_REGISTER(vpidr_el2, shared.identification);
  WRITE_SYSTEM_REGISTER(cntfrq_el0, shared.counter_frequency);
  WRITE_SYSTEM_REGISTER(hcr_el2, kHcrAArch64 | kHcrTrapImplementationDefined | kHcrTrapMonitorCalls |
                                     kHcrTrapIdentification | kHcrTrapWaits | kHcrRouteInterrupts |
                                     kHcrTranslate | (shared.has_cache ? kHcrTrapCacheMaintenance : 0));
  WRITE_SYSTEM_REGISTER(sctlr_el1, 0x30D0'0800);
  WRITE_SYSTEM_REGISTER(tcr_el1, 0);
  WRITE_SYSTEM_REGISTER(mair_el1, 0);
  WRITE_SYSTEM_REGISTER(cpacr_el1, 0);
  WRITE_SYSTEM_REGISTER(ttbr0_el1, 0);
  WRITE_SYSTEM_REGISTER(ttbr1_el1, 0);
  WRITE_SYSTEM_REGISTER(fpcr, 0);
  WRITE_SYSTEM_REGISTER(fpsr, 0);
  WRITE_SYSTEM_REGISTER(elr_el2, shared.entry);
  WRITE_SYSTEM_REGISTER(spsr_el2, kEl1StatusWithInterruptsMasked);
  asm volatile("tlbi vmalls12e1; dsb sy; isb");
}
