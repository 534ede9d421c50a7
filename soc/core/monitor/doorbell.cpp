#include "soc/core/monitor/doorbell.h"

#include "soc/core/monitor/system.h"

namespace {

constexpr u64 kDistributorAddress = 0x0800'0000,
              kCpuInterfaceAddress = 0x0801'0000;  // the emulator's interrupt controller (GICv2)
constexpr u32 kOverflowInterrupt = 23, kDoorbellInterrupt = 33;

constexpr u64 kSerialPortAddress = 0x0900'0000;
constexpr u64 kSerialDataRegister = kSerialPortAddress, kSerialFlagsRegister = kSerialPortAddress + 0x18,
              kSerialControlRegister = kSerialPortAddress + 0x30,
              kSerialInterruptMaskRegister = kSerialPortAddress + 0x38,
              kSerialInterruptClearRegister = kSerialPortAddress + 0x44;
constexpr u32 kReceivedInterruptBit = 0x10, kReceiveFifoEmptyBit = 0x10;

constexpr int kPollsBeforeWakingHost = 500, kMaxPolls = 25'000;  // about 4 and 200 us

void wake_host_process() {
  if (shared.host_process_sleeps) device_register(kSerialDataRegister) = 0;
}

// Waits until the simulator, which runs on the PC, has answered. The monitor and the simulator notify each other
// through an emulated serial port. Accesses to this port also order their accesses to the shared memory. Barrier
// instructions would not: the emulator ignores them, because it emulates a single processor.
void sleep_until_resumed() {
  // Pending interrupts and aborts of the firmware would also end the monitor's own waits.
  constexpr u64 kPending = kFiqPendingBit | kIrqPendingBit | kAbortPendingBit;
  const u64 pending = READ_SYSTEM_REGISTER(hcr_el2) & kPending;
  WRITE_SYSTEM_REGISTER(hcr_el2, READ_SYSTEM_REGISTER(hcr_el2) & ~kPending);
  WRITE_SYSTEM_REGISTER(pmintenclr_el1, kCycleCounterBit);
  wake_host_process();
  shared.monitor_sleeps = 1;
  for (;;) {
    clear_doorbell();
    if (shared.resumes == shared.exits) break;
    asm volatile("wfi");
  }
  shared.monitor_sleeps = 0;
  WRITE_SYSTEM_REGISTER(pmintenset_el1, kCycleCounterBit);
  WRITE_SYSTEM_REGISTER(hcr_el2, READ_SYSTEM_REGISTER(hcr_el2) | pending);
}

}  // namespace

void enable_interrupts() {
  device_register(kDistributorAddress) = 1;
  device_register(kCpuInterfaceAddress) = 1;
  device_register(kCpuInterfaceAddress + 4) = 0xFF;  // accept all priorities
  device_register(kDistributorAddress + 0x100) = 1u << kOverflowInterrupt;
  device_register(kDistributorAddress + 0x104) = 1u << (kDoorbellInterrupt - 32);
  device_register(kDistributorAddress + 0x820) =
      0x0101'0101;  // route the group of lines that contains the bell to this core
  device_register(kSerialControlRegister) = 0x301;
  device_register(kSerialInterruptMaskRegister) = kReceivedInterruptBit;
}

bool is_doorbell_pending() { return !(device_register(kSerialFlagsRegister) & kReceiveFifoEmptyBit); }

void clear_doorbell() {
  device_register(kSerialInterruptClearRegister) = 0x7FF;
  while (is_doorbell_pending()) static_cast<void>(u32(device_register(kSerialDataRegister)));
}

void acknowledge_interrupt() {
  device_register(kCpuInterfaceAddress + 0x10) = device_register(kCpuInterfaceAddress + 0xC);
}

void wait_for_resume() {
  asm volatile("" ::: "memory");
  shared.exits = shared.exits + 1;
  for (int polls = 0; shared.resumes != shared.exits; ++polls) {
    if (polls == kPollsBeforeWakingHost) wake_host_process();
    if (polls == kMaxPolls) sleep_until_resumed();
  }
  asm volatile("" ::: "memory");
}
