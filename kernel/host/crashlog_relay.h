// Forwards crash log messages between the host and those coprocessors that only have a mailbox to this coprocessor, not
// to the host. Messages that such a coprocessor sends on endpoint 6 are forwarded on endpoint 6 of the host's mailbox
// route, and vice versa.
#pragma once
#include "kernel/status.h"

KSQ_status _ksq_crashlog_relay_start(u32 route);  // starts the relay for one coprocessor
