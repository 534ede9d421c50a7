// Requests of the host to the image tests/services/crashes on endpoint 32, and the image's reports to the probe
// (tests/probe.h).
#pragma once
#include "common/types.h"

enum CrashRequest : u64 {
  kCrash = 1,
  kCrashInInterrupt = 2,
  // Any other value is the size of a buffer into which the image writes a crash log while it keeps running.
};
constexpr u32 kMaxSmallBufferSize = 8192;
constexpr u32 kLastSectionSize = 21;

enum CrashReport : u32 {
  kCrashes = 0x0,  // the image is about to crash
  kHook = 0x8,     // the platform hook was called; the value is its argument
};
