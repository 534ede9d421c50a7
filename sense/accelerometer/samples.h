// The last samples, and those that clients have not had yet.
#pragma once
#include "sense/accelerometer/accelerometer.h"

constexpr u32 kAccelSamples = 64;

// How many wait now. When there are too many, the oldest gives way, and the new one says so.
u32 accel_store(accel_sample& sample);
bool accel_take_unread(accel_sample* sample);
void accel_call_clients(const accel_sample& sample);
