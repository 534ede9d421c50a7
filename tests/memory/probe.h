// The test images' way to their test.
#pragma once
#include <cstdio>
#include <source_location>

#include "kernel/devices/registers.h"
#include "kernel/host/crashlog_sections.h"
#include "kernel/memory/vm.h"
#include "soc/memory_map.h"
#include "tests/memory/words.h"

inline u64 probe = 0;

inline void report(Word what, u64 value = 0) { write_register64(probe + what, value); }

inline void check(bool holds, std::source_location where = std::source_location::current()) {
  if (!holds) report(kFailed, where.line());
}

// What the compiler shall not draw conclusions from.
template <typename Value>
Value unknown(Value value) {
  asm volatile("" : "+r"(value)::"memory");
  return value;
}

inline void report_stop(void*) {
  static char text[256];
  const CrashReason& reason = _ksq_crash_reason();
  std::vsnprintf(text, sizeof text, reason.message, *reason.arguments);
  report(kStopped, reinterpret_cast<u64>(text));
}

inline Scenario begin() {
  probe = _ksq_vm_map_device_memory(soc::map::kProbe, soc::map::kProbeSize);
  _ksq_crashlog_set_platform_hook(report_stop, nullptr);
  return static_cast<Scenario>(read_register32(probe + kScenario));
}
