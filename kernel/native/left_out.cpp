// These modules access the core or the host directly and have no replacement. A test that needs their functions defines
// them or requests the module.
#include "kernel/core/cpu.h"
#include "kernel/core/wait.h"
#include "kernel/exceptions/exception.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/syslog.h"
#include "kernel/image/patches.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mc.h"
#include "kernel/platform/devices.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
