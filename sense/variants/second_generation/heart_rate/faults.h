// Whether gain control has settled the measurements of one of its clients.
#pragma once
#include "common/types.h"

// Returns whether all measurements of the client are settled. `status` has a bit for each measurement that is not.
bool optical_mode_fault_free(u64 status, u32 client);
