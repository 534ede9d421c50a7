// What the kernel's operations cost, and how large it is.
#include "host/benchmark.h"

#include <iostream>

#include "host/text.h"
#include "tools/run_image/demonstration.h"

namespace {
void show(std::string_view image) {
  std::cout << to_text(host::run_benchmark(image)) << "bytes of code in an image of nothing but the kernel\n"
            << host::table({{"debug configuration", std::to_string(host::code_size("minimal"))},
                            {"release configuration", std::to_string(host::code_size("minimal_release"))}});
}

const Demonstration release("benchmark", [](host::Machine&) { show("benchmark"); });
const Demonstration debug("benchmark_checked", [](host::Machine&) { show("benchmark_checked"); });
}  // namespace
