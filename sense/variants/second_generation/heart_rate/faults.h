// Whether gain control has settled the measurements of one of its clients.
#pragma once
#include "common/types.h"

// The status has a bit for each measurement that is not settled.
bool optical_mode_fault_free(u64 status, u32 client);
