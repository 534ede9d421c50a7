// Reports the state in which the bootstrap has left the image's memory before main().
#include "kernel/memory/mmu.h"
#include "tests/boot/probe.h"

extern "C" u64 __stack_chk_guard;

namespace {
volatile u64 initialised = kInitialValue;
volatile u64 cleared[1000];

// Volatile, so that the compiler cannot evaluate the constructors at compile time.
volatile u32 order[3], constructors_run;
void record_call(u32 place) {
  order[constructors_run] = place;
  constructors_run = constructors_run + 1;
}
[[gnu::constructor]] void ordinary() { record_call(3); }
[[gnu::constructor(200)]] void early() { record_call(2); }
void first() { record_call(1); }
[[gnu::section("__constructor"), gnu::used]] void (*const run_first)() = first;

// An endless loop. start_test.cpp places the image so that a faulty bootstrap would execute this loop and never reach
// main().
asm(R"(
  .pushsection .text.trap, "axR"
  .balign 4096
  .globl trap_page
trap_page:
  .rept 1024
  b .
  .endr
  .popsection)");
}  // namespace

int main() {
  report(kInitialised, initialised);
  u64 bits = 0;
  for (const u64 word : cleared) bits |= word;
  report(kCleared, bits);
  for (const u32 place : order) report(kConstructed, place);
  report(kNullPage, KSQ_mmu_virt_to_phys(VirtualPage{0}) != kNotMapped);
  report(kCodeAttributes,
         _ksq_mmu_get_attributes(virtual_page(reinterpret_cast<const void*>(main))) & 0xFFFF);
  report(kDataAttributes, _ksq_mmu_get_attributes(virtual_page(const_cast<u64*>(cleared))) & 0xFFFF);
  report(kStackGuard, __stack_chk_guard);
  report(kDone);
  return 0;
}
