// Measures the cost of the kernel's operations, the kernel's size, and the cost of typical work of the images.
#include "host/benchmark.h"

#include <iostream>

#include "host/text.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/work/work.h"

namespace {
template <const auto& image>
void show_benchmark() {
  std::cout << to_text(host::run_benchmark(image)) << "bytes of code in an image of nothing but the kernel\n"
            << host::table({{"debug configuration", std::to_string(host::code_size("minimal"))},
                            {"release configuration", std::to_string(host::code_size("minimal_release"))}});
}

constexpr std::string_view kReleaseBenchmarkImage = "benchmark", kCheckedBenchmarkImage = "benchmark_checked";
const Demonstration release({kReleaseBenchmarkImage}, {scene<show_benchmark<kReleaseBenchmarkImage>>("table"),
                                                       scene<show_firmware_instruction_costs>("images")});
const Demonstration checked({kCheckedBenchmarkImage},
                            {scene<show_benchmark<kCheckedBenchmarkImage>>("table")});
}  // namespace
