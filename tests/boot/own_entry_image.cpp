// An image with its own entry point, which jumps to the bootstrap with the MMU switched off.
#include "tests/boot/start_image.cpp"

asm(R"(
  .section .text.own_entry, "ax"
  .globl own_entry
own_entry:
  mov x5, x0
  mov x0, #3 << 20
  msr cpacr_el1, x0
  msr spsel, #0
  adrp x0, __ksq_init_stack + 0x1000
  mov sp, x0
  mov x0, #0
  b _ksq_arm_start_bootstrap_area
  .text
)");
extern "C" const char own_entry[];
[[gnu::constructor]] void reference_own_entry() { asm volatile("" ::"r"(own_entry)); }
