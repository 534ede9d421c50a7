// Results of the image. The test reads them from the emulator's memory, at the address of the symbol "outcome".
#pragma once
#include "common/types.h"

struct Outcome {
  u64 reached_main;  // kReachedMain once main() runs
  u64 exception_level;
  u64 interrupt_masks;
};
constexpr u64 kReachedMain = 0x600D'600D'600D'600D;
