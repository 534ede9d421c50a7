// The kernel's clock in unit tests, at 24 MHz. It stands still unless the test moves it.
#pragma once
#include "common/types.h"

extern u64 native_ticks;
