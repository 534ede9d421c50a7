// The host has no mailbox to the coprocessors behind this one. What they say about their crash logs, and what the host
// asks of them, is passed on between endpoint 6 of their route and endpoint 6 of the host's.
#pragma once
#include "kernel/status.h"

KSQ_status _ksq_crashlog_relay_start(u32 route);  // of one coprocessor
