// What the host says while the firmware runs.
#pragma once
#include "common/types.h"

bool kpqHostMessageHandler(void* context, u64 message);  // of endpoint 33, in interrupt context
