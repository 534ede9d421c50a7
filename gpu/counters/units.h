// What the GPU's units have counted: eight words of 32 bits for each that has counted anything.
#pragma once
#include <span>

#include "common/types.h"

std::span<const u64> sample_units();  // until the next call, with kpqWorkStateLock
u32 most_unit_words();                // that it can give
