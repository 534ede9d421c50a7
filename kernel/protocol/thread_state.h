// States of a thread, as shown in the crash log.
#pragma once
#include "common/types.h"

enum KSQ_thread_state : u8 {
  KSQ_THRSTATE_RUNNABLE = 0,
  KSQ_THRSTATE_SUSPENDED = 1,
  KSQ_THRSTATE_BLOCKED = 2,  // waits for an event
  KSQ_THRSTATE_SEMAPHORE_WAIT = 3,
  KSQ_THRSTATE_LOCK_WAIT = 4,
  KSQ_THRSTATE_ENDED = 5,
};
