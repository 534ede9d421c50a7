// Sends the kernel's trace to the host on request. A list of all threads is sent before and after it, because the trace
// contains only thread numbers.
#pragma once
#include "kernel/status.h"

void BEV_pulvo_init();  // called after the log has started

void HMX_trace_stream_set(u32 on);
void HMX_trace_stream_drain();
void HMX_trace_snapshot();

// The first eight bytes of the record are overwritten with its number.
KSQ_status HMX_trace_record_send(void* record, u32 length);
