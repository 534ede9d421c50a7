// The heart-rate mode that the host has selected.
#pragma once
#include "common/types.h"

constexpr u8 kContinuousMode = 1;
u8 heart_rate_mode();  // returns the mode that the host has selected
