// Messages for the system log. They never wait for free space in it.
#pragma once
#include "kernel/host/syslog.h"

#define log_error(...) ignore(KSQ_syslog(1 | KSQ_SYSLOG_DO_NOT_WAIT, __FILE__, __LINE__, __VA_ARGS__))
