// The GPU's power. The background thread decides when to switch the GPU on and off, because it detects whether there is
// work; the power thread does it. The kernel reports when the coprocessor itself sleeps.
#pragma once
#include "common/types.h"
#include "kernel/threads/semaphore.h"

void kpqPowerKick();  // switches the GPU on if it is off, and waits until it can run work

// Called by the background thread after its events. Switches the GPU off if that was requested or if there is no work.
void switch_off_if_unused();
void kpqBackgroundPowerHandler(u32 event, u32& remaining);
void reset_power_state();  // call after a recovery has switched the GPU off

// Semaphores between the threads. The coprocessor sleeps only after the background thread has signalled
// kpqPowerDownAck; that thread then waits for kpqPowerDownResume.
extern _ksq_semaphore kpqPowerDownDone, kpqPowerDownAck, kpqPowerDownResume;
extern bool kpqSleepIsNear;

void register_coprocessor_power_callback();  // begins to react to changes of the coprocessor's power state
void kpqArmIdleTimer();  // allows the coprocessor to sleep if no work arrives for some time
