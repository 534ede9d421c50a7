// What the test images and their test tell each other through the probe's registers, by offset.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kDone = 0x08,
  kFailed = 0x10,   // a check does not hold; the value is its line
  kAddress = 0x20,  // of allocated memory
};

enum class Scenario : u32 {
  allocations,
  physical_pool,
  cookies,
  mutexes,
  conditions,
  once,
  thread_storage,
  boot_pools,
};

// Memory of the chip behind the image.
constexpr u64 kSpareRam = 48 << 20, kSpareRamSize = 4 << 20;
constexpr u64 kHeapRegion = 0xFFFF'FFFF'1000'0000;  // virtual, of the image `release`
