// Whether the GPU is on, and who decides about it: the background thread, which knows whether there is work. The power
// thread does it, and the kernel says when the coprocessor itself sleeps.
#pragma once
#include "common/types.h"
#include "kernel/threads/semaphore.h"

void kpqPowerKick();  // turns it on, if it is not, and waits until it can work

// Background thread, after its events: switches the GPU off when that is possible or nobody needs it.
void look_after_power();
void kpqBackgroundPowerHandler(u32 event, u32& remaining);
void forget_power();  // a recovery has switched it off

// Between the threads. The coprocessor sleeps only when the background thread has acknowledged it, which then waits until
// it goes on.
extern _ksq_semaphore kpqPowerDownDone, kpqPowerDownAck, kpqPowerDownResume;
extern bool kpqSleepIsNear;

void follow_coprocessor_power();  // from now on
void kpqArmIdleTimer();           // lets the coprocessor sleep if no work comes for a while
