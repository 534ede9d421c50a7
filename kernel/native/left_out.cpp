// Nothing stands in for these modules, which speak to the core or the host or would take the PC's place: a test that gets
// as far defines what it needs of them, or asks for them.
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
