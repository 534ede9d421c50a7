// A ring of the accelerometer's latest samples, including those that the clients have not received yet.
#pragma once
#include "sense/accelerometer/accelerometer.h"

constexpr u32 kAccelRingSize = 64;

// Stores a sample and returns the number of waiting ones. If the ring is full, the new sample replaces the oldest one
// and gets the overflow flag.
u32 accel_store_sample(accel_sample& sample);
bool accel_pop_unread_sample(accel_sample* sample);
void accel_notify_clients(const accel_sample& sample);
