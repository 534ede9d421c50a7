// Stopping for good, and the crash log that the host reads afterwards.
#pragma once
#include <cstdarg>

#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/register_frame.h"
#include "kernel/status.h"

// Writes a crash log with the message and stops the image.
[[noreturn, gnu::cold, gnu::format(printf, 1, 2)]] void KSQ_abort(const char* format, ...);
[[noreturn]] void _ksq_vabort(const char* format, std::va_list* arguments);
[[noreturn]] void _ksq_crashlog_fatal();
[[noreturn]] void _ksq_arch_unhandled_exception(_ksq_thread_context* frame, u32 type);

// The same without a log. The code is what the host finds in _ksq_stop_code, which is 0 while the image is alive.
[[noreturn]] void _ksq_stop(u32 code);
extern u32 _ksq_stop_code;
[[noreturn]] void KSQ_halt();  // and without a code

// Section writers run with interrupts masked and neither block nor allocate. They return the bytes written into
// `output`; one that cannot fit its data calls _ksq_crashlog_truncated.
using KSQ_crashlog_writer = u32 (*)(void* context, u8* output, u32 room);
KSQ_status KSQ_crashlog_register_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context);
void _ksq_crashlog_unregister_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context);
void _ksq_crashlog_truncated();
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
