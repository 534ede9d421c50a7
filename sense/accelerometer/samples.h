// The last samples, and those that clients have not had yet.
#pragma once
#include "sense/accelerometer/accelerometer.h"

constexpr u32 kAccelSamples = 64;

u32 accel_store(
    const accel_sample& sample);  // how many wait now; the oldest gives way when there are too many
bool accel_take_unread(accel_sample* sample);
void accel_call_clients(const accel_sample& sample);
