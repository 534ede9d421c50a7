// Nobody runs a workloop here, so signals go nowhere.
#include "kernel/threads/workloop.h"

KSQ_status _ksq_event_source_signal(KSQ_event_source*) { return KSQ_ST_OK; }
