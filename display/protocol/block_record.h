// Records that contain the settings or the state of one of the pipe's hardware blocks, as they are transferred in calls
// of the host.
#pragma once
#include <array>

#include "common/types.h"

using BlockHeader = std::array<u64, 8>;  // parameters of a record; the call says how many of them are used
using PipeBlockRecord = std::array<u8, 4096>;  // the first bytes of a record, which may be longer
