// Stops the image, and adds data to the crash log that the host reads afterwards. kernel/host/crashlog.h contains the
// log itself.
#pragma once
#include <cstdarg>

#include "kernel/protocol/register_frame.h"
#include "kernel/status.h"

// Writes a crash log with the message and stops the image.
[[noreturn, gnu::cold, gnu::format(printf, 1, 2)]] void KSQ_abort(const char* format, ...);
[[noreturn]] void _ksq_vabort(const char* format, std::va_list* arguments);
[[noreturn]] void _ksq_crashlog_fatal();
[[noreturn]] void _ksq_arch_unhandled_exception(_ksq_thread_context* frame, u32 type);

// Stops the image without a log. The host finds the code in _ksq_stop_code, which is 0 while the image is running.
[[noreturn]] void _ksq_stop(u32 code);
extern u32 _ksq_stop_code;
[[noreturn]] void KSQ_halt();  // stops the image without a code

// Functions that write a section of the crash log. They are called with interrupts masked, and must neither block nor
// allocate memory. They return the number of bytes written to `output`. A writer whose data does not fit calls
// _ksq_crashlog_truncated.
using KSQ_crashlog_writer = u32 (*)(void* context, u8* output, u32 capacity);
KSQ_status KSQ_crashlog_register_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context);
void _ksq_crashlog_unregister_handler(u32 tag, u32 flags, KSQ_crashlog_writer writer, void* context);
void _ksq_crashlog_truncated();
