// What the test images and their tests tell each other through the probe's registers, by offset.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kScenario = 0x00,  // read first
  kDone = 0x08,
  kInitialised = 0x10,  // the content of initialised data
  kCleared = 0x18,      // the content of zero-fill memory
  kConstructed = 0x20,  // a constructor has run; the value is its place in the order
  kNullPage = 0x28,     // whether the page at address 0 is mapped
  kStackGuard = 0x30,
};

constexpr u64 kInitialValue = 0x0123'4567'89AB'CDEF;
