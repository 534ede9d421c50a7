#include "gpu/threads/work_state_lock.h"

_ksq_lock kpqWorkStateLock;
