#pragma once
#include "common/types.h"

// Commands of the test service that replaces the compass.

// Reads the value that the management controller stores for a key. Payload: u32 key, u32 length. Answered when the
// management controller has answered.
constexpr u32 kReadController = 32;
constexpr u32 kToldValue = 33;  // payload: u32 property; returns the last value that was set
