// Lines for the system log. None waits for room there.
#pragma once
#include "kernel/host/syslog.h"

#define log_error(...) ignore(KSQ_syslog(1 | KSQ_SYSLOG_DO_NOT_WAIT, __FILE__, __LINE__, __VA_ARGS__))
