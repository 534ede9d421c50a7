#pragma once
#include "hub/sensors/samples.h"

constexpr u32 kTapPin = 31;  // gives a sample, too

// Properties of the played accelerometer: what happens to its samples while the host sleeps.
constexpr u32 kKeepSamples = 1000;     // 1: they are kept for its history
constexpr u32 kWakeForSamples = 1001;  // 1: they are urgent, so the host is woken

// Commands of the played accelerometer.
constexpr u32 kFeel = 32;     // x, y and z in g
constexpr u32 kAskBack = 33;  // answers what the application's service makes of an echo
