// The monitor runs an unmodified firmware image at EL1. It stops the firmware and asks the PC when the firmware
// accesses a device register or waits for an interrupt, and when the core's time reaches the PC's deadline. It keeps
// the core's time exact by counting instructions, so the time that the PC takes to answer is invisible to the firmware.
#include "common/fields.h"
#include "soc/core/monitor/doorbell.h"
#include "soc/core/monitor/reset.h"
#include "soc/core/monitor/system.h"

using namespace soc;

enum ExceptionClass : u64 {
  kWaitInstruction = 0x01,
  kHypervisorCall = 0x16,
  kMonitorCall = 0x17,
  kSystemRegister = 0x18,
  kInstructionAbort = 0x20,
  kDataAbort = 0x24
};

// The core's time; only valid while the firmware is stopped. While the firmware runs, the cycle counter replaces it:
// the counter starts with the negative time until the deadline, and raises an interrupt when it reaches 0.
static u64 now;

static void store_core_state() {
  const u64 translated = READ_SYSTEM_REGISTER(par_el1);
  asm volatile("at s1e1r, %0; isb" ::"r"(shared.lookup_address));
  shared.lookup_result = READ_SYSTEM_REGISTER(par_el1);
  WRITE_SYSTEM_REGISTER(par_el1, translated);
  shared.pc = READ_SYSTEM_REGISTER(elr_el2);
  shared.status = READ_SYSTEM_REGISTER(spsr_el2);
  shared.esr = READ_SYSTEM_REGISTER(esr_el1);
  shared.elr = READ_SYSTEM_REGISTER(elr_el1);
  shared.far = READ_SYSTEM_REGISTER(far_el1);
  shared.vectors = READ_SYSTEM_REGISTER(vbar_el1);
}

// Makes the emulator discard its translations of the listed pages. A store only discards the translations of the stored
// bytes, so each page is rewritten completely.
static void invalidate_translated_code() {
  for (u64 i = 0; i < shared.page_count; ++i) {
    volatile u64* const page = reinterpret_cast<volatile u64*>(kEmulatorMemoryAddress + shared.pages[i]);
#pragma GCC unroll 16
    for (u64 word = 0; word < 512; ++word) page[word] = page[word];
  }
}

static void update_virtual_interrupts() {
  const u64 before = READ_SYSTEM_REGISTER(hcr_el2);
  u64 after = before & ~(kIrqPendingBit | kFiqPendingBit);
  if (shared.irq) after |= kIrqPendingBit;
  if (shared.fiq) after |= kFiqPendingBit;
  if (shared.serror) after |= kAbortPendingBit;
  if (after != before) WRITE_SYSTEM_REGISTER(hcr_el2, after);
  shared.serror = 0;
}

static void report_exit(CoreExitKind kind) {
  shared.kind = kind;
  shared.now = now;
  wait_for_resume();
  while (shared.request != Request::none) {
    if (shared.request == Request::report_state)
      store_core_state();
    else
      invalidate_translated_code();
    wait_for_resume();
  }
  update_virtual_interrupts();
  if (shared.translation_is_stale) asm volatile("dsb sy; tlbi vmalls12e1; dsb sy; isb");
  shared.translation_is_stale = 0;
  now = shared.time;
}

static void report_cache_exit(CoreExitKind kind) {
  shared.system_control = READ_SYSTEM_REGISTER(sctlr_el1);
  shared.translation_control = READ_SYSTEM_REGISTER(tcr_el1);
  shared.memory_attributes = READ_SYSTEM_REGISTER(mair_el1);
  shared.lower_table = READ_SYSTEM_REGISTER(ttbr0_el1);
  shared.upper_table = READ_SYSTEM_REGISTER(ttbr1_el1);
  report_exit(kind);
}

static u64 get(u64 reg) { return reg == 31 ? 0 : shared.registers[reg]; }
static void set(u64 reg, u64 value) {
  if (reg != 31) shared.registers[reg] = value;
}

static void skip_instruction() { WRITE_SYSTEM_REGISTER(elr_el2, READ_SYSTEM_REGISTER(elr_el2) + 4); }

// Counts an instruction that the monitor has executed itself.
static void count_instruction() {
  if (++now == shared.deadline) report_exit(CoreExitKind::deadline);
}

static u64 faulting_address() {
  return READ_SYSTEM_REGISTER(hpfar_el2) >> 4 << 12 | (READ_SYSTEM_REGISTER(far_el2) & 0xFFF);
}

// Returns whether an address that has caused a fault belongs to memory, not to a device. If the core has a cache, its
// memory is mapped page by page at the first access, which causes such faults.
static bool is_memory(u64 address) {
  if (!shared.has_cache) return false;
  const u64 gigabyte =
      reinterpret_cast<u64*>(kEmulatorMemoryAddress + kTranslationTablesOffset)[address >> 30];
  return gigabyte && reinterpret_cast<u64*>(gigabyte & ~u64{3})[address >> 21 & 511];
}

static void report_page_access(u64 syndrome) {
  shared.address = faulting_address();
  shared.virtual_address = READ_SYSTEM_REGISTER(far_el2);
  shared.value = syndrome;
  report_cache_exit(CoreExitKind::page_access);
}

static void fault(u64 syndrome) {
  shared.address = faulting_address();
  shared.value = syndrome;
  report_exit(CoreExitKind::fault);
}

union AccessSyndrome {
  u64 word;
  Bit64<6> is_write;
  Bit64<15> has_wide_register;
  Field64<16, 20> number;  // number of the general register
  Bit64<21> is_signed;
  Field64<22, 23> width_log2;  // in bytes
  Bit64<24> is_complete;       // the fields above are valid; unset for pairs, vectors and writeback
};

static void handle_device_access(u64 syndrome) {
  const AccessSyndrome access{syndrome};
  if (!access.is_complete) {
    fault(syndrome);
    return;
  }
  const u64 width = 1 << access.width_log2, unused = 64 - 8 * width;
  shared.address = faulting_address();
  shared.width = width;
  shared.value = get(access.number) << unused >> unused;
  report_exit(access.is_write ? CoreExitKind::device_write : CoreExitKind::device_read);
  if (access.is_write) return;
  const u64 top = shared.result << unused;
  const u64 value = access.is_signed ? u64(s64(top) >> unused) : top >> unused;
  set(access.number, access.has_wide_register ? value : u32(value));
}

constexpr u64 kSetAndWayTrapBit = 1 << 22;  // traps cache maintenance by set and way

// Executes cache and translation maintenance. Also handles writes to the registers that control translation, and to
// those that the core can only trap together with them.
static bool handle_cache_instruction(u64 value) {
  constexpr u64 kOperation = encode_system_instruction(1, 0, 0, 0, 0),
                kKind = encode_system_instruction(3, 0, 0, 0, 0);
  constexpr u64 kBySet = encode_system_instruction(1, 0, 7, 0, 2),
                kAllBySet = encode_system_instruction(3, 0, 15, 0, 7);
  shared.value = value;
  switch (shared.address) {
#define REGISTER(name, crn, crm, op2) \
  case encode_system_instruction(3, 0, crn, crm, op2): WRITE_SYSTEM_REGISTER(name, value); break;
    REGISTER(sctlr_el1, 1, 0, 0)
    REGISTER(ttbr0_el1, 2, 0, 0)
    REGISTER(ttbr1_el1, 2, 0, 1)
    REGISTER(tcr_el1, 2, 0, 2)
    REGISTER(mair_el1, 10, 2, 0)
#undef REGISTER
#define REGISTER(name, crn, crm, op2) \
  case encode_system_instruction(3, 0, crn, crm, op2): WRITE_SYSTEM_REGISTER(name, value); return true;
    REGISTER(afsr0_el1, 5, 1, 0)
    REGISTER(afsr1_el1, 5, 1, 1)
    REGISTER(esr_el1, 5, 2, 0)
    REGISTER(far_el1, 6, 0, 0)
    REGISTER(amair_el1, 10, 3, 0)
    REGISTER(contextidr_el1, 13, 0, 1)
#undef REGISTER
    default:
      if ((shared.address & kKind) != kOperation) return false;
  }
  report_cache_exit(CoreExitKind::cache_maintenance);
  // Firmware maintains the whole cache with a loop over its sets and ways. The PC has already done this for the loop's
  // first instruction, so the others need not be trapped.
  if ((shared.address & kAllBySet) == kBySet)
    WRITE_SYSTEM_REGISTER(hcr_el2, READ_SYSTEM_REGISTER(hcr_el2) & ~kSetAndWayTrapBit);
  return true;
}

static void handle_system_register_access(u64 syndrome) {
  constexpr u64 kRegister = 0x3F'FC1E, kPhysicalCounter = 0x32'F800, kSecond = 1'000'000'000;
  const u64 reg = syndrome >> 5 & 31;
  const bool read = syndrome & 1;
  if ((syndrome & kRegister) == kPhysicalCounter) {
    set(reg, now / kSecond * shared.counter_frequency + now % kSecond * shared.counter_frequency / kSecond);
    return;
  }
  shared.address = syndrome & kRegister;
  if (shared.has_cache && !read && handle_cache_instruction(get(reg))) return;
  shared.width = read ? 0 : 8;
  shared.value = get(reg);
  report_exit(CoreExitKind::system_register);
  if (read) set(reg, shared.result);
}

// Core::replace_unsupported_instructions() has replaced accesses to implementation-defined registers by hypervisor
// calls that contain the same fields.
static u64 syndrome_of_call(u64 call) {
  const u64 read = call >> 15 & 1, op1 = call >> 12 & 7, crm = call >> 8 & 15, op2 = call >> 5 & 7,
            reg = call & 31;
  return encode_system_instruction(3, op1, 15, crm, op2) | reg << 5 | read;
}

// An abort ends the wait even if the firmware masks it.
static void wait() {
  skip_instruction();
  ++now;
  shared.serror = (READ_SYSTEM_REGISTER(hcr_el2) & kAbortPendingBit) != 0;
  report_exit(CoreExitKind::wait);
}

// Core::replace_unsupported_instructions() has replaced WFI instructions by secure-monitor calls, because the emulator
// does not trap WFI while an interrupt is pending. It has also replaced reads of the auxiliary identification register,
// because the emulator counts too much time for them.
static void handle_monitor_call(u64 syndrome) {
  constexpr u64 kIdentification = encode_system_instruction(3, 1, 0, 0, 7) | 1;  // a read
  if (syndrome & kWaitCallNumber) {
    wait();
    return;
  }
  handle_system_register_access(kIdentification | (syndrome & 31) << 5);
  skip_instruction();
  count_instruction();
}

static void handle_exception(u64 syndrome) {
  switch (syndrome >> 26) {
    case kWaitInstruction: wait(); return;
    case kMonitorCall: handle_monitor_call(syndrome); return;
    case kHypervisorCall: handle_system_register_access(syndrome_of_call(syndrome)); break;
    case kSystemRegister:
      handle_system_register_access(syndrome);
      skip_instruction();
      break;
    case kInstructionAbort:
      if (is_memory(faulting_address()))
        report_page_access(syndrome);
      else
        fault(syndrome);
      return;
    case kDataAbort:
      if (is_memory(faulting_address())) {
        report_page_access(syndrome);
        return;
      }
      handle_device_access(syndrome);
      skip_instruction();
      break;
    default: fault(syndrome); return;
  }
  count_instruction();
}

// Reports that the deadline has been reached. Usually the counter's interrupt has stopped the firmware (`interrupted`).
// Otherwise, an instruction that the monitor has to handle has stopped it. The firmware repeats this instruction after
// the deadline, and only then does the monitor handle it.
static void handle_deadline(bool interrupted) {
  if (interrupted)
    acknowledge_interrupt();
  else if (READ_SYSTEM_REGISTER(esr_el2) >> 26 == kHypervisorCall)
    WRITE_SYSTEM_REGISTER(elr_el2, READ_SYSTEM_REGISTER(elr_el2) - 4);
  report_exit(CoreExitKind::deadline);
}

// Reports to the PC how far the firmware has come.
static void handle_doorbell() {
  acknowledge_interrupt();
  clear_doorbell();
  store_core_state();
  report_exit(CoreExitKind::doorbell);
}

extern "C" void leave_monitor(u64 interrupted) {
  now = shared.deadline + READ_SYSTEM_REGISTER(pmccntr_el0);
  if (now >= shared.deadline) WRITE_SYSTEM_REGISTER(pmovsclr_el0, kCycleCounterBit);
  const u64 syndrome = READ_SYSTEM_REGISTER(esr_el2);
  if (shared.has_cache) WRITE_SYSTEM_REGISTER(hcr_el2, READ_SYSTEM_REGISTER(hcr_el2) | kSetAndWayTrapBit);
  if (!interrupted && syndrome >> 26 != kDataAbort && syndrome >> 26 != kInstructionAbort)
    --now;  // the emulator has already counted the trapped instruction, which it does not do for aborts
  if (interrupted && now < shared.deadline && is_doorbell_pending())
    handle_doorbell();
  else if (interrupted || now >= shared.deadline)
    handle_deadline(interrupted);
  else
    handle_exception(syndrome);
  if (shared.restart) {
    reset_core();
    update_virtual_interrupts();
  }
  WRITE_SYSTEM_REGISTER(pmccntr_el0, now - shared.deadline);
}

extern "C" void monitor_main() {
  enable_interrupts();
  report_exit(CoreExitKind::started);
  configure_core();
  reset_core();
  update_virtual_interrupts();
  WRITE_SYSTEM_REGISTER(pmccntr_el0, now - shared.deadline);
}
