// Assembles small firmware programs that tests contain as text.
#pragma once
#include <string>
#include <vector>

namespace soc {

// Returns the program's position-independent code. Runs the cross assembler, which takes about 10 ms.
std::vector<std::byte> assemble(const std::string& source);

}  // namespace soc
