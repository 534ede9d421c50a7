// What the image tells its test, which finds it by its symbol in the emulator's memory.
#pragma once
#include "common/types.h"

struct Outcome {
  u64 reached_main;  // kReachedMain
  u64 exception_level;
  u64 interrupt_masks;
};
constexpr u64 kReachedMain = 0x600D'600D'600D'600D;
