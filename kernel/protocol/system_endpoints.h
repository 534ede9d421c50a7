// Endpoints 0-11 belong to the system. 12-31 do not exist. 32 and above belong to the application. The always-on
// processor's image also has endpoint 8 for its log (hub/framework/logging/log_format.h), and endpoint 10 for its trace
// (hub/framework/trace/format.h).
#pragma once
#include "common/types.h"

enum KSQ_system_endpoint : u32 {
  KSQ_EP_MANAGEMENT = 0,
  KSQ_EP_CRASHLOG = 1,
  KSQ_EP_SYSLOG = 2,
  KSQ_EP_KDEBUG = 3,
  KSQ_EP_REPORT = 4,
  KSQ_EP_PEER_CRASHLOG = 6,  // crash log of a coprocessor, which another coprocessor forwards to the host
};
