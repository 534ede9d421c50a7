#include "soc/core/monitor/doorbell.h"

#include "soc/core/monitor/system.h"

namespace {

constexpr u64 kDistributor = 0x0800'0000,
              kCpuInterface = 0x0801'0000;  // the emulator's interrupt controller (GICv2)
constexpr u32 kOverflowLine = 23, kDoorbellLine = 33;

constexpr u64 kSerialPort = 0x0900'0000;
constexpr u64 kData = kSerialPort, kFlags = kSerialPort + 0x18, kControl = kSerialPort + 0x30,
              kMask = kSerialPort + 0x38, kClear = kSerialPort + 0x44;
constexpr u32 kReceived = 0x10, kNothingToRead = 0x10;

constexpr int kPollsBeforeWakingPc = 500, kPolls = 25'000;  // about 4 and 200 us

void wake_pc() {
  if (shared.pc_sleeps) io(kData) = 0;
}

// Waits until the simulator, which runs on the PC, has answered. The monitor and the simulator notify each other
// through an emulated serial port. Accesses to this port also order their accesses to the shared memory. Barrier
// instructions would not: the emulator ignores them, because it emulates a single processor.
void sleep_until_resumed() {
  // Pending interrupts and aborts of the firmware would also end the monitor's own waits.
  constexpr u64 kPending = kFiqPending | kIrqPending | kAbortPending;
  const u64 pending = READ(hcr_el2) & kPending;
  WRITE(hcr_el2, READ(hcr_el2) & ~kPending);
  WRITE(pmintenclr_el1, kCycleCounter);
  wake_pc();
  shared.monitor_sleeps = 1;
  for (;;) {
    clear_doorbell();
    if (shared.resumes == shared.exits) break;
    asm volatile("wfi");
  }
  shared.monitor_sleeps = 0;
  WRITE(pmintenset_el1, kCycleCounter);
  WRITE(hcr_el2, READ(hcr_el2) | pending);
}

}  // namespace

void start_interrupts() {
  io(kDistributor) = 1;
  io(kCpuInterface) = 1;
  io(kCpuInterface + 4) = 0xFF;  // accept all priorities
  io(kDistributor + 0x100) = 1u << kOverflowLine;
  io(kDistributor + 0x104) = 1u << (kDoorbellLine - 32);
  io(kDistributor + 0x820) = 0x0101'0101;  // route the group of lines that contains the bell to this core
  io(kControl) = 0x301;
  io(kMask) = kReceived;
}

bool is_doorbell_pending() { return !(io(kFlags) & kNothingToRead); }

void clear_doorbell() {
  io(kClear) = 0x7FF;
  while (is_doorbell_pending()) static_cast<void>(u32(io(kData)));
}

void acknowledge_interrupt() { io(kCpuInterface + 0x10) = io(kCpuInterface + 0xC); }

void wait_for_resume() {
  asm volatile("" ::: "memory");
  shared.exits = shared.exits + 1;
  for (int polls = 0; shared.resumes != shared.exits; ++polls) {
    if (polls == kPollsBeforeWakingPc) wake_pc();
    if (polls == kPolls) sleep_until_resumed();
  }
  asm volatile("" ::: "memory");
}
