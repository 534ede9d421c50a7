// The lock of everything that describes work.
#pragma once
#include "kernel/scheduler/lock.h"

// Protects channels, their entries and data masters, and registers of the GPU where several accesses belong together. The
// interrupt thread holds it while it serves events. Other threads take it for a few steps, and post events after they have
// released it.
extern _ksq_lock kpqWorkStateLock;
