// Passes the kernel's trace on to the host while it wants that. The threads that there are stand before and after it, so that
// the host can tell them by their numbers.
#pragma once
#include "kernel/status.h"

void BEV_pulvo_init();  // after the log has started

void HMX_trace_stream_set(u32 on);
void HMX_trace_stream_drain();
void HMX_trace_snapshot();

// Its first eight bytes become the number of the record.
KSQ_status HMX_trace_record_send(void* record, u32 length);
