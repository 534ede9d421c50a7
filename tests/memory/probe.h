// The test images' way to their test.
#pragma once
#include <source_location>

#include "kernel/devices/registers.h"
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

inline Scenario begin() {
  probe = _ksq_vm_map_device_memory(soc::map::kProbe, soc::map::kProbeSize);
  return static_cast<Scenario>(read_register32(probe + kScenario));
}
