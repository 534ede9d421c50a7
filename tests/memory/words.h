// Offsets of the probe's registers, through which the test images report to their test.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kDone = 0x08,
  kFailed = 0x10,   // a check has failed; the value is its line number
  kAddress = 0x20,  // address of allocated memory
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

// RAM of the chip above the image.
constexpr u64 kSpareRam = 48 << 20, kSpareRamSize = 4 << 20;
constexpr u64 kHeapRegion = 0xFFFF'FFFF'1000'0000;  // virtual address; used by release_image.cpp
