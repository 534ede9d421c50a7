#include "gpu/recovery/recovery.h"

volatile u32 kpqRecoveryFlag, kpqHoldFlag;
