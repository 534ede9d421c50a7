#pragma once
#include "hub/sensors/samples.h"

constexpr u32 kTapPin = 31;  // each pulse on this pin triggers a sample, in addition to the regular ones

// Properties of the simulated accelerometer: how it publishes samples while the host sleeps.
constexpr u32 kKeepSamples = 1000;     // 1: samples are kept in its history
constexpr u32 kWakeForSamples = 1001;  // 1: samples are urgent and wake the host

// Commands of the simulated accelerometer.
constexpr u32 kSetAcceleration = 32;  // sets the measured acceleration; payload: x, y and z in g
// Sends the payload to the service "HMXApp", which sends it back; returns this answer.
constexpr u32 kCallApplication = 33;
