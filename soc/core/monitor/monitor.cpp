// The monitor runs an unmodified firmware image at EL1. It hands every access to a device register, every
// wait for an interrupt and every deadline to the machine, and keeps the core's clock exact by counting
// instructions: the time that the machine takes to answer does not exist for the firmware.
#include "soc/core/doorway.h"

using namespace soc;

#define READ(reg)                                \
  ({                                             \
    u64 value;                                   \
    asm volatile("mrs %0, " #reg : "=r"(value)); \
    value;                                       \
  })
#define WRITE(reg, value) asm volatile("msr " #reg ", %0" ::"r"(u64(value)))

extern "C" [[noreturn]] void enter_firmware(u64 counter);

static Doorway& door = *reinterpret_cast<Doorway*>(kMemory + kDoorwayOffset);
static volatile u32& io(u64 address) { return *reinterpret_cast<volatile u32*>(address); }
static void barrier() { asm volatile("dmb sy" ::: "memory"); }

constexpr u64 kCounterBit = 1u << 31;  // the cycle counter in the masks of the performance monitor

// The emulator's own interrupt controller (GICv2): the counter's overflow (23) and the bell (33).
static void start_interrupts() {
  constexpr u64 distributor = 0x0800'0000, cpu = 0x0801'0000;
  io(distributor) = 1;
  io(cpu) = 1;
  io(cpu + 4) = 0xFF;
  io(distributor + 0x100) = 1u << 23;
  io(distributor + 0x104) = 1u << 1;
  io(distributor + 0x820) = 0x0101'0101;
}

// The bell is a serial port (PL011): the machine sends a byte when it answers a monitor that sleeps.
namespace bell {
constexpr u64 kData = 0x0900'0000, kFlags = kData + 0x18, kControl = kData + 0x30, kMask = kData + 0x38,
              kClear = kData + 0x44;

static void sleep_until_answered() {
  WRITE(pmintenclr_el1, kCounterBit);
  io(kMask) = 0x10;
  door.asleep = 1;
  barrier();
  for (;;) {
    io(kClear) = 0x7FF;
    while (!(io(kFlags) & 0x10)) static_cast<void>(u32(io(kData)));
    if (door.resumes == door.exits) break;
    asm volatile("wfi");
  }
  door.asleep = 0;
  io(kMask) = 0;
  WRITE(pmintenset_el1, kCounterBit);
}
}  // namespace bell

// What a reset leaves unknown gets values that do not help a firmware that forgot to restore it.
static void reset_core() {
  constexpr u64 unknown = 0x0BAD'0BAD'0BAD'0BAD;
  door.restart = 0;
  for (u64& reg : door.registers) reg = unknown;
  door.registers[0] = door.argument;
  WRITE(sctlr_el1, 0x30D0'0800);
  WRITE(tcr_el1, 0);
  WRITE(mair_el1, 0);
  WRITE(cpacr_el1, 0);
  WRITE(ttbr0_el1, 0);
  WRITE(ttbr1_el1, 0);
  WRITE(vbar_el1, unknown);
  WRITE(sp_el0, unknown);
  WRITE(sp_el1, unknown);
  WRITE(tpidr_el0, unknown);
  WRITE(tpidrro_el0, unknown);
  WRITE(tpidr_el1, unknown);
  WRITE(elr_el2, door.entry);
  WRITE(spsr_el2, 0x3C5);  // EL1 with its own stack pointer, all interrupts masked
  asm volatile("tlbi vmalls12e1; dsb sy; isb");
}

// The counter is set here so that the old deadline can no longer strike, and once more on the way out.
static u64 resume_at(u64 time) {
  const u64 counter = time - door.deadline;
  WRITE(pmccntr_el0, counter);
  asm volatile("isb");
  WRITE(pmovsclr_el0, kCounterBit);
  return counter;
}

static void wait_for_answer() {
  barrier();
  door.exits = door.exits + 1;
  for (int spin = 0; door.resumes != door.exits; ++spin)
    if (spin == 20'000) bell::sleep_until_answered();
  barrier();
}

static void answer_question() {
  const u64 translated = READ(par_el1);
  asm volatile("at s1e1r, %0; isb" ::"r"(door.looked_up));
  door.found = READ(par_el1);
  WRITE(par_el1, translated);
  door.pc = READ(elr_el2);
  door.status = READ(spsr_el2);
  door.esr = READ(esr_el1);
  door.elr = READ(elr_el1);
  door.far = READ(far_el1);
}

static u64 ask_machine(ExitKind kind, u64 now) {
  door.kind = kind;
  door.now = now;
  wait_for_answer();
  while (door.question) {
    answer_question();
    wait_for_answer();
  }
  constexpr u64 irq = 1 << 7, fiq = 1 << 6, serror = 1 << 8;  // the core clears the last one as it takes it
  WRITE(hcr_el2, (READ(hcr_el2) & ~(irq | fiq)) | (door.irq ? irq : 0) | (door.fiq ? fiq : 0) |
                     (door.serror ? serror : 0));
  door.serror = 0;
  return resume_at(door.time);
}

static u64 get(u64 reg) { return reg == 31 ? 0 : door.registers[reg]; }
static void set(u64 reg, u64 value) {
  if (reg != 31) door.registers[reg] = value;
}
static u64 finish_instruction(u64 counter) {
  WRITE(elr_el2, READ(elr_el2) + 4);
  return counter;
}

static u64 guest_physical() { return READ(hpfar_el2) >> 4 << 12 | (READ(far_el2) & 0xFFF); }

static u64 fault(u64 syndrome, u64 now) {
  door.address = guest_physical();
  door.value = syndrome;
  return ask_machine(ExitKind::fault, now);
}

static u64 device_access(u64 syndrome, u64 now) {
  const bool plain = syndrome & 1 << 24, write = syndrome & 1 << 6, is_signed = syndrome & 1 << 21,
             wide = syndrome & 1 << 15;
  if (!plain)
    return fault(syndrome, now);  // pairs, vectors and forms that move the address are not described
  const u64 reg = syndrome >> 16 & 31, width = 1 << (syndrome >> 22 & 3), unused = 64 - 8 * width;
  door.address = guest_physical();
  door.width = width;
  door.value = get(reg) << unused >> unused;
  const u64 counter = ask_machine(write ? ExitKind::write : ExitKind::read, now);
  if (!write) {
    const u64 top = door.result << unused;
    const u64 value = is_signed ? u64(s64(top) >> unused) : top >> unused;
    set(reg, wide ? value : u32(value));
  }
  return finish_instruction(counter);
}

static u64 system_register(u64 syndrome, u64 now) {
  constexpr u64 kRegister = 0x3F'FC1E, kPhysicalCounter = 0x32'F800, kSecond = 1'000'000'000;
  const u64 reg = syndrome >> 5 & 31;
  const bool read = syndrome & 1;
  if ((syndrome & kRegister) == kPhysicalCounter) {
    set(reg, now / kSecond * door.counter_frequency + now % kSecond * door.counter_frequency / kSecond);
    return resume_at(now);
  }
  door.address = syndrome & kRegister;
  door.width = read ? 0 : 8;
  door.value = get(reg);
  const u64 counter = ask_machine(ExitKind::system_register, now);
  if (read) set(reg, door.result);
  return counter;
}

// The machine replaces instructions on implementation-defined registers by calls that hold their fields.
static u64 syndrome_of_call(u64 call) {
  const u64 read = call >> 15 & 1, op1 = call >> 12 & 7, crm = call >> 8 & 15, op2 = call >> 5 & 7,
            reg = call & 31;
  return 3 << 20 | op2 << 17 | op1 << 14 | 15 << 10 | reg << 5 | crm << 1 | read;
}

static u64 handle_exit(u64 interrupted, u64 now) {
  if (interrupted) {
    constexpr u64 acknowledge = 0x0801'000C, end = 0x0801'0010;
    WRITE(pmovsclr_el0, kCounterBit);
    io(end) = io(acknowledge);
    return ask_machine(ExitKind::deadline, now);
  }
  const u64 syndrome = READ(esr_el2);
  switch (syndrome >> 26) {
    case 0x01: return finish_instruction(ask_machine(ExitKind::wait, now));
    case 0x16: return system_register(syndrome_of_call(syndrome), now);
    case 0x18: return finish_instruction(system_register(syndrome, now));
    case 0x24: return device_access(syndrome, now);
    default: return fault(syndrome, now);
  }
}

extern "C" u64 monitor_exit(u64 interrupted, u64 counter) {
  const u64 next = handle_exit(interrupted, door.deadline + counter);
  if (door.restart) reset_core();
  return next;
}

static void map_memory() {  // stage 2: a 40-bit space, two tables of gigabytes side by side
  WRITE(vttbr_el2, kMemory + kTablesOffset);
  WRITE(vtcr_el2, 24 | 1 << 6 | 1 << 8 | 1 << 10 | 3 << 12 | 2 << 16 | 1u << 31);
}

extern "C" [[noreturn]] void monitor_main() {
  start_interrupts();
  io(bell::kControl) = 0x301;
  ask_machine(ExitKind::started, 0);
  map_memory();
  WRITE(vpidr_el2, door.identification);
  WRITE(vmpidr_el2, 1u << 31);
  WRITE(cntfrq_el0, door.counter_frequency);
  WRITE(cnthctl_el2, 0);                 // the physical counter and timer belong to the machine
  WRITE(cptr_el2, 0x33FF);               // floating point belongs to the firmware
  WRITE(mdcr_el2, 1 << 6 | 1 << 5 | 6);  // the performance monitor is ours
  WRITE(pmccfiltr_el0, 1u << 27);
  WRITE(pmcntenset_el0, kCounterBit);
  WRITE(pmintenset_el1, kCounterBit);
  WRITE(pmcr_el0, 1 | 1 << 6);
  // AArch64; trap implementation-defined and identification registers and waits; take interrupts; translate
  WRITE(hcr_el2, 1ull << 31 | 1 << 20 | 1 << 16 | 1 << 13 | 1 << 5 | 1 << 4 | 1 << 3 | 1);
  reset_core();
  enter_firmware(resume_at(door.time));
}
