// Functions that write a crash log and then stop the image permanently.
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/host/crashlog.h"

u32 _ksq_stop_code = 0;

void KSQ_abort(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  _ksq_vabort(format, &arguments);
}

void _ksq_vabort(const char* format, std::va_list* arguments) {
  _ksq_mask_irq();
  ignore(_ksq_crashlog_write(KSQ_CRASH_ABORT, nullptr, format, arguments));
  _ksq_stop(KSQ_STOP_ABORT);
}

void _ksq_crashlog_fatal() {
  ignore(_ksq_crashlog_write(KSQ_CRASH_FATAL, nullptr, nullptr, nullptr));
  _ksq_stop(KSQ_STOP_FATAL);
}

void _ksq_arch_unhandled_exception(_ksq_thread_context* frame, u32 type) {
  const u32 recorded = type == kFloatingPointException ? kUndefinedInstruction : type;
  ignore(_ksq_crashlog_write(recorded, frame, nullptr, nullptr));
  _ksq_stop(KSQ_STOP_EXCEPTION);
}

void _ksq_stop(u32 code) {
  _ksq_mask_irq();
  _ksq_stop_code = code;
  KSQ_halt();
}

void KSQ_halt() {
  _ksq_mask_irq();
  for (;;) _ksq_platform_wait_for_interrupt();
}
