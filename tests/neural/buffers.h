// What the image tests/neural/buffers does with a buffer, by its tag.
#pragma once
#include "common/types.h"

constexpr u32 kPool = 2, kBuffers = 4, kCapacity = 256;
constexpr u64 kDeliveredTag = 5, kRecycledTag = 6;  // others are released at once
constexpr u64 kFirstExchangedTag = 10;              // three at once
constexpr u32 kExchanged = 3, kPin = 77, kPause = 1000;
