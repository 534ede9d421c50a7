// How the host has the benchmark run: any word begins it, and the same word comes back at its end.
#pragma once
#include "common/types.h"

constexpr u32 kBenchmarkEndpoint = 32;
