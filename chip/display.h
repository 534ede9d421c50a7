// The blocks that only the display coprocessor uses: the display pipe, the link to the panel, and shared memory.
#pragma once
#include <array>

#include "chip/memory_map.h"

namespace chip {

// Offsets of the power manager's registers for the pipe and for the link to the panel
constexpr u64 kDisplayPipePowerRegister = 0x10'C020, kDsiPowerRegister = 0x10'C008;

// The display pipe. Its registers appear twice in this range.
constexpr u64 kDisplayPipeAddress = 0x2'1800'0000, kDisplayPipeSize = 0x40'0000;
constexpr std::array<u32, 5> kDisplayPipeInterrupts{0x1'0000, 0x1'0002, 0x1'0004, 0x1'0005, 0x1'0007};
constexpr u32 kDisplayControllerInterrupt = 0x1'0013, kPanelProcessorInterrupt = 0x1'0009;

// The link to the panel: its host controller, the clocks and lanes below it, and a queue of writes to the controller's
// registers, which the hardware carries out by itself. Version 4 of the hardware has more registers: kDsiPhySize must
// then be 0x70, and kDsiQueueSize 0x4000.
constexpr u64 kDsiHostAddress = 0x2'1840'0000, kDsiHostSize = 0x194;
constexpr u64 kDsiPhyAddress = 0x2'1848'0000, kDsiPhySize = 0x68;
constexpr u64 kDsiQueueAddress = 0x2'184C'0000, kDsiQueueSize = 0x5C;
constexpr u32 kDsiHostInterrupt = 0x1'000C, kDsiQueueInterrupt = 0x1'0012;

// Parameters of the command that unlocks and locks the panel maker's own registers
constexpr u8 kPanelUnlockKey = 0x5A, kPanelLockKey = 0xCA;

// Memory of the system management controller, and the offset of the display's mailbox in it
constexpr u64 kManagementControllerMemoryAddress = 0xF150'0000, kDisplayMailboxOffset = 0x1000,
              kManagementControllerMemorySize = 0x2000;

// The pipe's address registers have 32 bits, so the host's memory is at a lower address than usual.
constexpr u64 kDisplayHostRamAddress = 0x4000'0000;

}  // namespace chip
