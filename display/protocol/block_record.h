// How the host's calls carry the records of the pipe's blocks.
#pragma once
#include <array>

#include "common/types.h"

using BlockHeader = std::array<u64, 8>;    // parameters, as many as the call says
using BlockRecord = std::array<u8, 4096>;  // its first bytes
