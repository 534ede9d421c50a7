// The device for the system log. It stores lines in rings, and announces them to the host on endpoint 2.
#pragma once
#include "kernel/host/syslog_ring.h"
#include "kernel/status.h"

KSQ_status _ksq_syslog_write(const SyslogLine* line);
