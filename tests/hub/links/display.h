#pragma once
#include "common/types.h"

// The simulated service that controls the link to the display.
constexpr u32 kUseMemory = 209;     // property: address of the shared memory
constexpr u32 kSendToDisplay = 32;  // command with a u32, which the hub sends to the display
constexpr u32 kDisplayMemory = 32768;
