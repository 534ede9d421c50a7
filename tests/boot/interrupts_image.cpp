// One thread repeatedly fills all registers with distinct values and checks them, while interrupts wake a second
// thread.
#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/exceptions/exception.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "tests/boot/probe.h"

// Fills each register with a distinct value (counted up from `seed`), writes to `address`, and executes a few more
// instructions. If `address` belongs to the probe, the write makes the test trigger an interrupt. Returns whether the
// general and vector registers and the flags have kept their values.
extern "C" bool registers_survive(u64 address, u64 seed);
asm(R"(
  .macro each_register action
  .irp n, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29
  \action \n
  .endr
  .endm
  .macro set n
  add x\n, x30, #\n
  dup v\n\().2d, x\n
  .endm
  .macro check n  // x0 becomes nonzero if a register has lost its value
  sub x\n, x\n, x30
  sub x\n, x\n, #\n
  orr x0, x0, x\n
  .endm
  .macro check_vector n
  umov x1, v\n\().d[0]
  umov x2, v\n\().d[1]
  check_copy x1, \n
  check_copy x2, \n
  .endm
  .macro check_copy copy, n
  sub \copy, \copy, x30
  sub \copy, \copy, #\n
  orr x0, x0, \copy
  .endm

  .text
  .globl registers_survive
registers_survive:
  stp x29, x30, [sp, #-176]!
  stp x19, x20, [sp, #16]
  stp x21, x22, [sp, #32]
  stp x23, x24, [sp, #48]
  stp x25, x26, [sp, #64]
  stp x27, x28, [sp, #80]
  stp d8, d9, [sp, #96]
  stp d10, d11, [sp, #112]
  stp d12, d13, [sp, #128]
  stp d14, d15, [sp, #144]
  stp x0, x1, [sp, #160]
  mov x30, x1
  each_register set
  dup v30.2d, x0
  dup v31.2d, x0
  ldr x30, [sp, #160]
  cmp x0, x0
  str wzr, [x30]
  .rept 40
  nop
  .endr
  ldr x30, [sp, #168]
  b.ne 1f
  each_register check
  each_register check_vector
  umov x1, v30.d[0]
  umov x2, v31.d[1]
  check_copy x1, 0
  check_copy x2, 0
1:cmp x0, #0
  cset w0, eq
  ldp x19, x20, [sp, #16]
  ldp x21, x22, [sp, #32]
  ldp x23, x24, [sp, #48]
  ldp x25, x26, [sp, #64]
  ldp x27, x28, [sp, #80]
  ldp d8, d9, [sp, #96]
  ldp d10, d11, [sp, #112]
  ldp d12, d13, [sp, #128]
  ldp d14, d15, [sp, #144]
  ldp x29, x30, [sp], #176
  ret
)");

namespace {
_ksq_semaphore interrupted;

u32 skip(_ksq_thread_context*, u32) { return KSQ_EXCEPTION_SKIP; }

void handle(void*) {
  report(kHandler, preserves_registers([] { load(kUnmapped); }));
  ignore(KSQ_semaphore_signal(&interrupted));
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  ignore(_ksq_exception_append_handler(skip));
  KSQ_interrupt_attach(kLine, handle, nullptr);
  ignore(KSQ_interrupt_enable(kLine));
  KSQ_enable_all_interrupts();
  KSQ_enable_fiq(true);
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_thread_create(
      "woken",
      [](void*) {
        for (u32 ignored;;) {
          const bool preserved = preserves_registers([] { ignore(KSQ_semaphore_wait(&interrupted)); });
          report(kWokenByRegisterRead, registers_survive(reinterpret_cast<u64>(&ignored), 2000) && preserved);
        }
      },
      nullptr, nullptr, 4096, 20);
  for (;;) report(kPreserved, registers_survive(probe + kGoing, 1000));
}
