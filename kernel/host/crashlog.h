// The crash log that the host reads after the image has stopped. kernel/crash.h has what every module needs of it.
#pragma once
#include <cstdarg>

#include "kernel/crash.h"
#include "kernel/protocol/crashlog_format.h"

void KSQ_crashlog_init();

KSQ_status _ksq_crashlog_write(u32 type, _ksq_thread_context* frame, const char* message,
                               std::va_list* arguments);
void _ksq_crashlog_message_log(u32 type);
KSQ_status _ksq_crashlog_set_buffer(void* buffer, u64 size);
void _ksq_crashlog_clear();  // forget the last log, unless one is being written

// What the image does when a crash stops it, before and after the log is written, and what it can learn of the crash.
// The first hook to be set stays. An image that does not define the second one links an empty default.
void _ksq_crashlog_set_platform_hook(void (*hook)(void*), void* argument);
u32 KSQ_platform_crashlog_complete();  // result not used
u32 KSQ_crashlog_get_crashlog_type();  // 0 when no log is being written
_ksq_thread_context* crashlog_get_exception_frame(void*);

// The endpoint that offers the log to its reader: 1 of the route to the host, or 6 of a route to another coprocessor.
struct CrashlogSettings {
  bool host_provides_buffer = false;
  u64 size = 64 << 10;
};
extern CrashlogSettings KSQ_crashlog_settings;  // the image may change them before the platform starts
KSQ_status _ksq_crashlog_mbi_init(u32 endpoint_handle);
void _ksq_crashlog_mbi_notify(const void* buffer, u64 length);
