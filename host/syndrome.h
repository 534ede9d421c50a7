// Describes an exception syndrome in words, for example "data abort: write, no mapping at level 3".
#pragma once
#include <string>

#include "common/types.h"

namespace host {
std::string describe_syndrome(u32 syndrome);
}
