// The records of the pipe's blocks, as they are transferred in calls of the host.
#pragma once
#include <array>

#include "common/types.h"

using BlockHeader = std::array<u64, 8>;    // parameters of a record; the call contains their number
using BlockRecord = std::array<u8, 4096>;  // the first bytes of a record
