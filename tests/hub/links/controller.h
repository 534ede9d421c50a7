#pragma once
#include "common/types.h"

// Commands of the simulated compass, which gives the tests access to the management controller's keys.
// payload: u32 key, u32 length; answered when the management controller has answered.
constexpr u32 kReadController = 32;
constexpr u32 kToldValue = 33;  // payload: u32 property; returns the last value that was set
