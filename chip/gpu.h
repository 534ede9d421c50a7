// Blocks of the GPU and its coprocessor. The firmware receives the addresses of the GPU's blocks (`kGpu` and
// `kGpuPeripherals`) from the host, so only the simulated host uses these constants.
#pragma once
#include "chip/memory_map.h"

namespace chip {

constexpr u64 kGpuControlBlock = 0x2'0600'0000, kGpuWrapper = kGpuControlBlock + kControlBlockSize;
constexpr u64 kGpu = 0x2'0400'0000, kGpuSize = 0x2'0000;
// A row of blocks next to the GPU, such as its power controller and buffer manager.
constexpr u64 kGpuPeripherals = 0x2'0500'0000, kGpuPeripheralSize = 0x8000;
constexpr u32 kGpuInterruptLine = 0x1'0000, kGpuPeripheralInterruptLine = 0x1'0004;

}  // namespace chip
