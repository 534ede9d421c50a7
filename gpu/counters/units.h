// What the GPU's units have counted: eight words of 32 bits for each that has counted anything.
#pragma once
#include <span>

#include "common/types.h"

constexpr u32 kMostUnits = 32, kUnitWords = 4;  // of 64 bits
std::span<const u64> sample_units();            // until the next call, with kpqWorkStateLock
