// For unit tests without workloops: signals have no effect.
#include "kernel/threads/workloop.h"

KSQ_status _ksq_event_source_signal(KSQ_event_source*) { return KSQ_ST_OK; }
