// Durations in microseconds, the images' unit of time.
#pragma once
#include "common/types.h"

constexpr u64 kMillisecond = 1'000;
constexpr u64 kSecond = 1'000 * kMillisecond;
constexpr u64 kMinute = 60 * kSecond;
constexpr u64 kHour = 60 * kMinute;
