#include "gpu/recovery/recovery.h"

#include "gpu/threads/events.h"

volatile u32 kpqRecoveryFlag, kpqHoldFlag;
EventWord kpqRecovery;
