#pragma once
#include "common/types.h"

// Of the service that stands for the control of the display's link.
constexpr u32 kUseMemory = 209;   // a property: where it is
constexpr u32 kTellDisplay = 32;  // a command: a number to report to the display
constexpr u32 kDisplayMemory = 32768;
