// The tag of a buffer selects what the image tests/neural/buffers does with it.
#pragma once
#include "common/types.h"

constexpr u32 kPool = 2, kBuffers = 4, kCapacity = 256;
// Buffers with these tags are also sent to the host. All others below kFirstExchangedTag are only released.
constexpr u64 kDeliveredTag = 5, kRecycledTag = 6;
constexpr u64 kOverlappingGroupsTag = 7;  // for two buffers: each in its own group, and both in another one
constexpr u64 kFirstExchangedTag = 10;    // from this tag on, the host gets buffers back in groups of three
constexpr u32 kExchanged = 3, kPin = 77, kPause = 1000;

// A pool whose buffers can be in two groups at once, and the tags of its buffers.
constexpr u32 kSeparatePool = 1;
enum SeparatePoolTag : u32 {
  kKeptTag,          // stays in use
  kTwoGroupsTag,     // is sent to the host together with the kept buffer (kPin), and alone (kPin + 1)
  kReleasesKeptTag,  // also releases the kept buffer
  kUnusedTag,
};
