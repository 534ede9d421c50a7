// Run states of a thread, as the crash log shows them.
#pragma once
#include "common/types.h"

enum KSQ_thread_state : u8 {
  KSQ_THRSTATE_RUNNABLE = 0,
  KSQ_THRSTATE_SUSPENDED = 1,
  KSQ_THRSTATE_BLOCKED = 2,  // on a wait object
  KSQ_THRSTATE_SEMAPHORE_WAIT = 3,
  KSQ_THRSTATE_LOCK_WAIT = 4,
  KSQ_THRSTATE_ENDED = 5,
};
