// The display coprocessor's surroundings that the hardware's documents leave open.
#pragma once
#include "soc/memory_map.h"

namespace soc::map {

// The display pipe's registers, twice.
constexpr u64 kDisplayPipe = 0x2'1800'0000, kDisplayPipeSize = 0x40'0000;
constexpr u32 kDisplayFrameLine = 0x1'0000;

// Memory of the system management controller, and where in it the display's part lies.
constexpr u64 kManagementMemory = 0xF150'0000, kDisplayMailboxOffset = 0x1000, kManagementMemorySize = 0x2000;

// The pipe's address registers have 32 bits, so the host's memory lies lower than usual.
constexpr u64 kDisplayHostRam = 0x4000'0000;

}  // namespace soc::map
