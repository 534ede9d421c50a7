// Blocks of the GPU and its coprocessor. The firmware receives the addresses of the GPU's blocks (`kGpuAddress` and
// `kGpuPeripheralsAddress`) from the host, so only the simulated host uses these constants.
#pragma once
#include "chip/memory_map.h"

namespace chip {

constexpr u64 kGpuControlBlockAddress = 0x2'0600'0000,
              kGpuWrapperAddress = kGpuControlBlockAddress + kControlBlockSize;
constexpr u64 kGpuAddress = 0x2'0400'0000, kGpuRegistersSize = 0x2'0000;
// A row of blocks next to the GPU, such as its power controller and buffer manager.
constexpr u64 kGpuPeripheralsAddress = 0x2'0500'0000, kGpuPeripheralSize = 0x8000;
constexpr u32 kGpuInterrupt = 0x1'0000, kGpuPeripheralInterrupt = 0x1'0004;

}  // namespace chip
