// Helper functions of the test images.
#pragma once
#include "tests/boot/words.h"
#include "tests/probe.h"

constexpr u64 kUnmapped = 0x100'0000;  // an address above the image, where no memory is mapped

[[gnu::noinline]] inline u64 load(u64 address) {
  u64 value = 1;
  asm volatile("ldr %0, [%1]" : "+r"(value) : "r"(address));
  return value;
}

// Returns whether callee-saved registers keep their values during `action`, which calls a function or causes an
// exception.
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
