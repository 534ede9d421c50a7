// Blocks and memory of the neural engine's controller. The controller's own memory begins at address 0 and is followed
// by a window to the host's memory. Host and controller use the same addresses for both memories.
#pragma once
#include "chip/memory_map.h"

namespace chip {

constexpr u64 kNeuralWrapperAddress = 0x2'2940'0000, kNeuralControlBlockAddress = 0x2'2900'0000;
constexpr u64 kNeuralPlatformAddress = 0x2'2984'0000, kNeuralPlatformRegistersSize = 0x1'0000;
constexpr u64 kNeuralEngineAddress = 0x2'29C0'0000, kNeuralEngineRegistersSize = 0x2'0000;
constexpr u64 kNeuralTimerAddress = 0x2'2916'0000, kNeuralTimerSize = 0x1'0008;
constexpr u64 kNeuralPowerDomainsAddress = 0x2'3B70'0000, kNeuralPowerDomainsSize = 0x40;
constexpr u32 kNeuralEngineInterrupt = 0x1'0004, kNeuralDebugInterrupt = 0x1'0006,
              kNeuralDoorbellInterrupt = 0x1'0011;

constexpr u64 kNeuralImageAddress = 0x4000;  // the image's address; the first page stays free
constexpr u64 kNeuralRamSize = 0x50'0000;
constexpr u64 kNeuralHostWindowAddress = kNeuralRamSize, kNeuralHostWindowSize = 0x3FB0'0000;

}  // namespace chip
