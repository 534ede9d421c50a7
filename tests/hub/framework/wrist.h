#pragma once
#include "hub/sensors/samples.h"

constexpr u32 kTapPin = 31;         // gives a sample, too
constexpr u32 kKeepSamples = 1000;  // a property: for a host that sleeps

// Commands of the played accelerometer.
constexpr u32 kFeel = 32;     // x, y and z in g
constexpr u32 kAskBack = 33;  // answers what the application's service makes of an echo
