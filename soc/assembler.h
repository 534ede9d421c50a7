// Small firmware for tests, written in the test itself.
#pragma once
#include <string>
#include <vector>

namespace soc {

// The program's bytes, for any load address. Runs the cross toolchain, which takes some 10 ms.
std::vector<std::byte> assemble(const std::string& source);

}  // namespace soc
