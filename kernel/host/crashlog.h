// The crash log that the host reads after the image has stopped. kernel/crash.h contains the functions that all modules
// use.
#pragma once
#include <cstdarg>

#include "kernel/crash.h"
#include "kernel/protocol/crashlog_format.h"

void KSQ_crashlog_init();

KSQ_status _ksq_crashlog_write(u32 type, _ksq_thread_context* frame, const char* message,
                               std::va_list* arguments);
void _ksq_crashlog_message_log(u32 type);
KSQ_status _ksq_crashlog_set_buffer(void* buffer, u64 size);
void _ksq_crashlog_clear();  // discards the last log unless one is being written

// Hooks that are called before and after the crash log is written, and information about the crash. Only the first call
// of _ksq_crashlog_set_platform_hook takes effect. Images that do not define KSQ_platform_crashlog_complete use an
// empty default.
void _ksq_crashlog_set_platform_hook(void (*hook)(void*), void* argument);
u32 KSQ_platform_crashlog_complete();  // the result is not used
u32 KSQ_crashlog_get_crashlog_type();  // 0 if no log is being written
_ksq_thread_context* crashlog_get_exception_frame(void*);

// Settings of the endpoint that provides the crash log: endpoint 1 on the route to the host, or endpoint 6 on a route
// to another coprocessor.
struct CrashlogSettings {
  bool host_provides_buffer = false;
  u64 size = 64 << 10;
};
// The image may change these settings before the platform starts.
extern CrashlogSettings KSQ_crashlog_settings;
KSQ_status _ksq_crashlog_mbi_init(u32 endpoint_handle);
void _ksq_crashlog_mbi_notify(const void* buffer, u64 length);
