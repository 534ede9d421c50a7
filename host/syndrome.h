// Describes an exception syndrome in words, for example "data abort: write, no mapping at level 3".
#pragma once
#include <string>

#include "common/types.h"

namespace host {
std::string describe_syndrome(u32 syndrome);
// Returns whether the exception sets the fault address. Otherwise, FAR_EL1 may still have that of an earlier exception.
bool has_fault_address(u32 syndrome);
}  // namespace host
