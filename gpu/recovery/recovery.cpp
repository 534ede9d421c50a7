#include "gpu/recovery/recovery.h"

#include "gpu/startup/init_data.h"

volatile u32 kpqRecoveryFlag, kpqHoldFlag;
u32 kpqRecoveryState;
bool kpqRecoveryDropsWork;

void set_recovery_state(u32 state) { kpqShared.recovery->state = kpqRecoveryState = state; }
