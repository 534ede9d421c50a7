#include "kernel/core/cpu.h"
#include "kernel/crash.h"
#include "kernel/image/patches.h"

extern "C" {
u64 __stack_chk_guard;

// Called by code that was compiled with stack protection, such as parts of the maths library.
[[noreturn]] void __stack_chk_fail() { KSQ_abort("stk_fail"); }
}

void __stack_chk_guard_setup() { __stack_chk_guard = __ksq_patch__ksq_stack_guard.read(); }
