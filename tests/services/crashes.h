// What tests/services/crashes does at the host's request on endpoint 32, and what it tells the probe.
#pragma once
#include "common/types.h"

enum CrashRequest : u64 {
  kCrash = 1,
  kCrashInInterrupt = 2,
  // Other values are the size of a buffer, which gets a log while the image goes on.
};
constexpr u32 kLargestSmallBuffer = 8192;
constexpr u32 kLastSectionSize = 21;

enum CrashReport : u32 {
  kCrashes = 0x0,  // now
  kHook = 0x8,     // the platform hook was called with this argument
};
