// The counters of the GPU's units: eight 32-bit words for each unit that has counted anything.
#pragma once
#include <span>

#include "common/types.h"

std::span<const u64>
read_gpu_unit_counters();          // valid until the next call; the caller must hold kpqWorkStateLock
u32 max_gpu_unit_counter_words();  // the maximum size of a sample, in 64-bit words
