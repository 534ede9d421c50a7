// The kernel's clock in unit tests, at 24 MHz. It stands still unless the test moves it or has a chip (chip.h), on
// which register accesses and delays take their time.
#pragma once
#include "common/types.h"

extern u64 native_ticks;
