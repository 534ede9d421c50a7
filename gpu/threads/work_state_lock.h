// The lock for all data that describes work.
#pragma once
#include "kernel/scheduler/lock.h"

// Protects the channels with their entries, the data masters, and sequences of accesses to the GPU's registers. The
// interrupt thread holds it while it handles events. Other threads hold it only briefly, and post events after they
// have released it.
extern _ksq_lock kpqWorkStateLock;
