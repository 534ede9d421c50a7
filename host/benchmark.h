// What the benchmark images count of themselves, and what can only be counted from outside.
#pragma once
#include <string_view>
#include <vector>

#include "soc/timings.h"

namespace host {

std::vector<soc::Timing> run_benchmark(std::string_view image);

u64 code_size(std::string_view image);  // bytes

}  // namespace host
