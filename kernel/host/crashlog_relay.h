// Forwards crash log messages between the host and the coprocessors behind this one, to which the host has no mailbox:
// from endpoint 6 of their route to endpoint 6 of the host's route, and back.
#pragma once
#include "kernel/status.h"

KSQ_status _ksq_crashlog_relay_start(u32 route);  // starts the relay for one coprocessor
