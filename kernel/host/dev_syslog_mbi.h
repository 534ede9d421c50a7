// The device for the system log: rings and endpoint 2.
#pragma once
#include "kernel/host/syslog_ring.h"
#include "kernel/status.h"

KSQ_status _ksq_syslog_write(const SyslogLine* line);
