// Runs the benchmark images: collects the figures that they measure themselves, and measures those that only the host
// can see.
#pragma once
#include <string_view>
#include <vector>

#include "soc/timings.h"

namespace host {

std::vector<soc::Timing> run_benchmark(std::string_view image);

u64 code_size(std::string_view image);  // in bytes

}  // namespace host
