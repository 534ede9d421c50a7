// The test images' way to their test.
#pragma once
#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"
#include "soc/memory_map.h"
#include "tests/boot/words.h"

inline u64 probe() {
  static const u64 window = _ksq_vm_map_device_memory(soc::map::kProbe, soc::map::kProbeSize);
  return window;
}
inline void report(Word what, u64 value = 0) { write_register64(probe() + what, value); }
template <typename Scenario>
Scenario scenario() {
  return static_cast<Scenario>(read_register32(probe() + kScenario));
}

constexpr u64 kUnmapped = 0x100'0000;  // behind the image

[[gnu::noinline]] inline u64 load(u64 address) {
  u64 value = 1;
  asm volatile("ldr %0, [%1]" : "+r"(value) : "r"(address));
  return value;
}

// Whether registers that functions preserve have kept their content over a call, and vector registers over an exception.
template <typename Action>
bool preserves_registers(Action action) {
  register u64 first asm("x19") = 0x1919;
  register u64 last asm("x28") = 0x2828;
  register double real asm("d8") = 0.8125;
  asm volatile("" : "+r"(first), "+r"(last), "+w"(real));
  action();
  asm volatile("" : "+r"(first), "+r"(last), "+w"(real));
  return first == 0x1919 && last == 0x2828 && real == 0.8125;
}
