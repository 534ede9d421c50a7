#include "gpu/threads/recovery_state.h"

#include "gpu/memory/init_data.h"

volatile u32 kpqRecoveryFlag, kpqHoldFlag;
u32 kpqRecoveryState;
bool kpqRecoveryDropsWork;

void set_recovery_state(u32 state) {
  kpqRecoveryState = state;
  kpqShared.recovery->state = state;
}
