// The host starts the benchmark by sending any word. The image returns the same word when it has finished.
#pragma once
#include "common/types.h"

constexpr u32 kBenchmarkEndpoint = 32;
