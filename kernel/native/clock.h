// The kernel's clock in unit tests, at 24 MHz. It only advances when the test changes it, or with a simulated chip
// (chip.h), on which register accesses and delays take time.
#pragma once
#include "common/types.h"

extern u64 native_ticks;
