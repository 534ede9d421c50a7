// The display coprocessor's surroundings that the hardware's documents leave open.
#pragma once
#include "soc/memory_map.h"

namespace soc::map {

// Memory of the system management controller, and where in it the display's part lies.
constexpr u64 kManagementMemory = 0xF150'0000, kDisplayMailboxOffset = 0x1000, kManagementMemorySize = 0x2000;

}  // namespace soc::map
