// Where the blocks of the GPU's coprocessor lie. The GPU's own are named by the host.
#pragma once
#include "soc/memory_map.h"

namespace soc::map {

constexpr u64 kGpuControlBlock = 0x2'0600'0000, kGpuWrapper = kGpuControlBlock + kControlBlockSize;
constexpr u64 kGpu = 0x2'0400'0000, kGpuSize = 0x2'0000;
constexpr u64 kGpuNeighbours = 0x2'0500'0000, kGpuNeighbourSize = 0x8000;  // the blocks around it
constexpr u32 kGpuInterruptLine = 0x1'0000, kGpuNeighbourInterruptLine = 0x1'0004;

}  // namespace soc::map
