#include "soc/core/monitor/bell.h"

#include "soc/core/monitor/system.h"

namespace {

constexpr u64 kDistributor = 0x0800'0000,
              kCpuInterface = 0x0801'0000;  // the emulator's interrupt controller (GICv2)
constexpr u32 kOverflowLine = 23, kBellLine = 33;

constexpr u64 kBell = 0x0900'0000;
constexpr u64 kData = kBell, kFlags = kBell + 0x18, kControl = kBell + 0x30, kMask = kBell + 0x38,
              kClear = kBell + 0x44;
constexpr u32 kReceived = 0x10, kNothingToRead = 0x10;

constexpr int kPollsBeforeRinging = 500, kPolls = 25'000;  // about 4 and 200 us

void wake_pc() {
  if (door.pc_sleeps) io(kData) = 0;
}

// Waits until the simulator, which runs on the PC, has answered. The monitor and the simulator notify each other
// through an emulated serial port. Accesses to this port also order their accesses to the shared memory. Barrier
// instructions would not: the emulator ignores them, because it emulates a single processor.
void sleep_until_answered() {
  // Pending interrupts and aborts of the firmware would also end the monitor's own waits.
  constexpr u64 kPending = kFiqPending | kIrqPending | kAbortPending;
  const u64 pending = READ(hcr_el2) & kPending;
  WRITE(hcr_el2, READ(hcr_el2) & ~kPending);
  WRITE(pmintenclr_el1, kCycleCounter);
  wake_pc();
  door.monitor_sleeps = 1;
  for (;;) {
    silence_bell();
    if (door.resumes == door.exits) break;
    asm volatile("wfi");
  }
  door.monitor_sleeps = 0;
  WRITE(pmintenset_el1, kCycleCounter);
  WRITE(hcr_el2, READ(hcr_el2) | pending);
}

}  // namespace

void start_interrupts() {
  io(kDistributor) = 1;
  io(kCpuInterface) = 1;
  io(kCpuInterface + 4) = 0xFF;  // accept all priorities
  io(kDistributor + 0x100) = 1u << kOverflowLine;
  io(kDistributor + 0x104) = 1u << (kBellLine - 32);
  io(kDistributor + 0x820) = 0x0101'0101;  // route the group of lines that contains the bell to this core
  io(kControl) = 0x301;
  io(kMask) = kReceived;
}

bool bell_rings() { return !(io(kFlags) & kNothingToRead); }

void silence_bell() {
  io(kClear) = 0x7FF;
  while (bell_rings()) static_cast<void>(u32(io(kData)));
}

void acknowledge_interrupt() { io(kCpuInterface + 0x10) = io(kCpuInterface + 0xC); }

void wait_for_answer() {
  asm volatile("" ::: "memory");
  door.exits = door.exits + 1;
  for (int polls = 0; door.resumes != door.exits; ++polls) {
    if (polls == kPollsBeforeRinging) wake_pc();
    if (polls == kPolls) sleep_until_answered();
  }
  asm volatile("" ::: "memory");
}
