// Whether gain control has settled what a client of its measures.
#pragma once
#include "common/types.h"

// The status has a bit for each measurement that is not settled.
bool optical_mode_fault_free(u64 status, u32 client);
