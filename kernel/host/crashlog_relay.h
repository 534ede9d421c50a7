// Forwards crash log messages between the host and those coprocessors that only have a mailbox to this coprocessor, not
// to the host. Messages that such a coprocessor sends on endpoint 6 are forwarded to the host on endpoint 6 of route 0,
// and vice versa.
#pragma once
#include "kernel/status.h"

KSQ_status _ksq_crashlog_relay_start(u32 route);  // starts the relay for the coprocessor at this route
