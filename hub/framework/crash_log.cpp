#include "hub/framework/crash_log.h"

#include "hub/framework/log.h"

void HMX_crashlog(u32 tag, KSQ_crashlog_writer writer, void* context) {
  constexpr u32 kMaxHandlers = 4;
  static constinit u32 used = 0;
  if (used++ == kMaxHandlers || KSQ_ST_IS_ERROR(KSQ_crashlog_register_handler(tag, 0, writer, context)))
    KSQ_abort("crashlog table is full");
}

void HMX_crash_on_fault(void* context) {
  // Crash logs are grouped by the reported line number, so it must stay the same when this file changes.
  constexpr u32 kKnownLine = 35;
  HMX_assert_fail(reinterpret_cast<u64>(context), "HMX_crashlog", kKnownLine);
}
