// Saves the core's state in memory before the core may lose its power. Interrupts must be masked. When the core starts
// again, `kernel/boot/start.S` jumps to the code in this file that restores the state.

#include "kernel/core/macros.inc"
#include "kernel/core/translation.h"

    .section _ksq_power, "aw"
    .balign 16
    .globl _arm_resume_flag, _arm_resume_address, _arm_hibernate_count, _arm_resume_count, _arm_restart_count
_arm_resume_flag:       .8byte KSQ_NEVER_STARTED
_arm_resume_address:    .8byte 0  // virtual address where a restarted core continues; 0: none
_arm_hibernate_count:   .8byte 0
_arm_resume_count:      .8byte 0
saved_areas:            .8byte 0, 0  // arguments of _arm_arch_hibernate
register_area:          .fill 46, 8, 0  // x8 to x30, each at offset 8 * its number; then system registers
vector_area:            .fill 66, 8, 0  // FPCR, FPSR, q0 to q31
waiting_area:           .fill 46, 8, 0  // system registers, saved by _ksq_arch_wait_for_interrupt_retention
_arm_restart_count:     .8byte 0

.macro system_registers action
    \action 31, spsr_el1, tpidrro_el0
    \action 33, tpidr_el0, actlr_el1
    \action 35, cpacr_el1, mair_el1
    \action 37, ttbr0_el1, ttbr1_el1
    \action 39, tcr_el1, vbar_el1
    \action 41, daif, sctlr_el1
.endm
.macro save_two place, first, second
    mrs x2, \first
    mrs x3, \second
    stp x2, x3, [x0, #8 * \place]
.endm
.macro load_two place, first, second
    ldp x2, x3, [x0, #8 * \place]
    .ifc \first, tcr_el1
    isb  // ttbr1_el1 must be set before tcr_el1 enables the upper address space
    .endif
    msr \first, x2
    .ifc \second, sctlr_el1
    isb
    .endif
    msr \second, x3
.endm

// Saves the system registers of thread and handler context to the area [x0].
.macro save_system
    system_registers save_two
    mrs x2, spsel
    msr spsel, #1
    mrs x3, sp_el0
    mov x4, sp
    msr spsel, x2
    stp x2, x3, [x0, #8 * 43]
    str x4, [x0, #8 * 45]
.endm
.macro load_system
    ldp x2, x3, [x0, #8 * 43]
    ldr x4, [x0, #8 * 45]
    msr spsel, #1
    msr sp_el0, x3
    mov sp, x4
    msr spsel, x2
    system_registers load_two
    isb
.endm

// Until the state is restored, faults use the kernel's vectors instead of those of the start-up code.
.macro begin_again
    address x0, _ksq_arch_vectors
    msr vbar_el1, x0
    isb
    address x0, _arm_restart_count
    ldr x1, [x0]
    add x1, x1, #1
    str x1, [x0]
.endm

    .text
    .globl _ksq_arch_hibernate
_ksq_arch_hibernate:  // returns 1 after saving, 0 after the power-down
    address x0, register_area
    address x1, vector_area

    // Arguments: register area, and vector area or null. Returns 1 after saving, 0 after the power-down.
    .globl _arm_arch_hibernate
_arm_arch_hibernate:
    address x5, _arm_resume_flag
    stp x0, x1, [x5, #32]
    cbz x1, 1f
    mrs x2, fpcr
    mrs x3, fpsr
    stp x2, x3, [x1], #16
    vector_registers st1
1:  pairs stp, x0, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29
    str x30, [x0, #8 * 30]
    save_system
    ldr x1, [x5, #16]
    add x1, x1, #1
    str x1, [x5, #16]
    ldr x1, =KSQ_RESUME_READY
    address x2, _arm_arch_resume
    stp x1, x2, [x5]
    dc cvac, x5  // the start-up code reads this memory without the cache
    mov w0, #1
    ret

_arm_arch_resume:
    begin_again
    address x5, _arm_resume_flag
    ldp x0, x1, [x5, #32]
    cbz x0, .
    load_system
    ldr x2, =KSQ_RESUME_SPENT
    str x2, [x5]
    dc cvac, x5
    dsb sy
    ldr x2, [x5, #24]
    add x2, x2, #1
    str x2, [x5, #24]
    cbz x1, 1f
    ldp x2, x3, [x1], #16
    msr fpcr, x2
    msr fpsr, x3
    vector_registers ld1
1:  pairs ldp, x0, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29
    ldr x30, [x0, #8 * 30]
    mov w0, #0
    ret

#define WAITING_CORE s3_0_c15_c1_0  // contains the address of a waiting core's saved registers
#define CORE_WITH_STALE_WALKS KSQ_CORE_IDENTIFICATION(11)

    .globl _ksq_arch_wait_for_interrupt_retention
_ksq_arch_wait_for_interrupt_retention:  // returns whether the core has lost its state
    stp x29, x30, [sp, #-16]
    stp x27, x28, [sp, #-32]
    stp x25, x26, [sp, #-48]
    stp x23, x24, [sp, #-64]
    stp x21, x22, [sp, #-80]
    stp x19, x20, [sp, #-96]
    stp d14, d15, [sp, #-112]
    stp d12, d13, [sp, #-128]
    stp d10, d11, [sp, #-144]
    stp d8, d9, [sp, #-160]
    mrs x1, fpcr
    str x1, [sp, #-168]
    mov x1, sp
    msr WAITING_CORE, x1
    address x0, waiting_area
    save_system
    address x5, _arm_resume_flag
    ldp x6, x7, [x5]
    stp x6, x7, [x0]  // saves _arm_resume_flag and _arm_resume_address until the wait ends
    ldr x1, =KSQ_RESUME_READY
    address x2, return_to_waiting
    stp x1, x2, [x5]
    dc cvac, x5

    identify_core 1
    ldr w2, =CORE_WITH_STALE_WALKS
    cmp w1, w2
    b.ne 1f
    mrs x1, ttbr0_el1
    msr ttbr0_el1, x1
    mrs x1, s3_0_c15_c0_2
    orr x2, x1, #2  // discards partial table walks
    msr s3_0_c15_c0_2, x2
    msr s3_0_c15_c0_2, x1
1:  dsb sy
    wfi
    stp x6, x7, [x5]
    dc cvac, x5
    mov w0, #0
    ret

return_to_waiting:
    begin_again
    address x0, waiting_area
    ldp x6, x7, [x0]
    address x5, _arm_resume_flag
    stp x6, x7, [x5]
    dc cvac, x5
    load_system
    mrs x1, WAITING_CORE
    ldp x29, x30, [x1, #-16]
    ldp x27, x28, [x1, #-32]
    ldp x25, x26, [x1, #-48]
    ldp x23, x24, [x1, #-64]
    ldp x21, x22, [x1, #-80]
    ldp x19, x20, [x1, #-96]
    ldp d14, d15, [x1, #-112]
    ldp d12, d13, [x1, #-128]
    ldp d10, d11, [x1, #-144]
    ldp d8, d9, [x1, #-160]
    ldr x2, [x1, #-168]
    msr fpcr, x2
    mov w0, #1
    ret
