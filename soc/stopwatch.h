// How firmware has its own speed measured: it writes these words to the probe, and the PC knows the exact time of each.
// Constants only, so that both sides can include it.
#pragma once
#include "soc/memory_map.h"

namespace soc::stopwatch {

constexpr u64 kName = 0x8000;                   // of what is measured next, 8 characters at a time
constexpr u64 kStart = 0x8008, kStop = 0x8010;  // right before and right behind each round

}  // namespace soc::stopwatch
