// Access to system registers and to the emulator's own devices.
#pragma once
#include "soc/core/monitor_page.h"

#define READ_SYSTEM_REGISTER(reg)                \
  ({                                             \
    u64 value;                                   \
    asm volatile("mrs %0, " #reg : "=r"(value)); \
    value;                                       \
  })
#define WRITE_SYSTEM_REGISTER(reg, value) asm volatile("msr " #reg ", %0" ::"r"(u64(value)))

inline soc::SecureMonitorPage& shared =
    *reinterpret_cast<soc::SecureMonitorPage*>(soc::kEmulatorMemoryAddress + soc::kMonitorPageOffset);

inline volatile u32& device_register(u64 address) { return *reinterpret_cast<volatile u32*>(address); }

constexpr u64 kCycleCounterBit = 1u << 31;  // the cycle counter's bit in the performance monitor's masks

// Bits of HCR_EL2 that raise the firmware's interrupts. The core itself clears `kAbortPendingBit` when the firmware
// takes the abort.
constexpr u64 kFiqPendingBit = 1 << 6, kIrqPendingBit = 1 << 7, kAbortPendingBit = 1 << 8;
