// The host's memory. It lies at the same addresses for both, and is mapped only while it is used.
#pragma once
#include "common/types.h"

void* wire_shared(u64 address, u64 size);  // stops the image if the host names memory that is not its own
void unwire_shared(u64 address, u64 size);
