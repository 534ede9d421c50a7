// The core's state, kept in memory while the core is powered down. All in thread context with interrupts masked.

#include "kernel/exceptions/pairs.inc"

#define RESUME_SPENT 0xBAADF1AC
#define RESUME_READY 0xCAFE4B0B

    // Everything that has to survive a power-down. The start-up code reads the first two.
    .section _ksq_power, "aw"
    .balign 16
    .globl _arm_resume_flag, _arm_resume_address, _arm_hibernate_count, _arm_resume_count
_arm_resume_flag:       .8byte 0xFEED1B00
_arm_resume_address:    .8byte 0                // virtual; 0: nowhere
_arm_hibernate_count:   .8byte 0
_arm_resume_count:      .8byte 0
saved_areas:            .8byte 0, 0             // as given to _arm_arch_hibernate
register_area:          .fill 46, 8, 0
vector_area:            .fill 2 + 64, 8, 0      // FPCR, FPSR, q0-q31

// Registers of the system, and where the area holds them; the general ones have their usual places.
.macro each_system_register action
    \action 31, spsr_el1
    \action 32, tpidrro_el0
    \action 33, tpidr_el0
    \action 34, actlr_el1
    \action 35, cpacr_el1
    \action 36, mair_el1
    \action 37, ttbr0_el1
    \action 38, ttbr1_el1
    \action 39, tcr_el1
    \action 40, daif
    \action 41, sctlr_el1
.endm
.macro save_one place, name
    mrs x2, \name
    str x2, [x0, #8 * \place]
.endm
.macro restore_one place, name
    .ifc \name, sctlr_el1
    isb
    .endif
    ldr x2, [x0, #8 * \place]
    msr \name, x2
.endm
#define SP_THREAD 42
#define SP_HANDLERS 43
#define VECTORS 44

    .text
    .globl _ksq_arch_hibernate
_ksq_arch_hibernate:                    // -> 1 saved, 0 back from the power-down
    adrp x0, register_area
    add x0, x0, :lo12:register_area
    adrp x1, vector_area
    add x1, x1, :lo12:vector_area

    .globl _arm_arch_hibernate
_arm_arch_hibernate:                    // (register area, vector area or null) -> as above
    adrp x3, saved_areas
    add x3, x3, :lo12:saved_areas
    stp x0, x1, [x3]
    cbz x1, 1f
    mrs x2, fpcr
    mrs x3, fpsr
    stp x2, x3, [x1], #16
    vector_registers stp
1:  pairs stp, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29
    str x30, [x0, #8 * 30]
    each_system_register save_one
    mov x2, sp
    msr spsel, #1
    mov x3, sp
    msr spsel, #0
    stp x2, x3, [x0, #8 * SP_THREAD]
    save_one VECTORS, vbar_el1

    adrp x0, _arm_resume_flag
    add x0, x0, :lo12:_arm_resume_flag
    ldr x2, [x0, #16]
    add x2, x2, #1
    ldr x3, =RESUME_READY
    adrp x4, _arm_arch_resume
    add x4, x4, :lo12:_arm_arch_resume
    stp x3, x4, [x0]
    str x2, [x0, #16]
    mov w0, #1
    ret

_arm_arch_resume:                       // from the start-up code
    adrp x3, _ksq_arch_vectors
    add x3, x3, :lo12:_ksq_arch_vectors
    msr vbar_el1, x3
    adrp x3, saved_areas
    add x3, x3, :lo12:saved_areas
    ldp x0, x1, [x3]
    cbz x0, .
    ldp x2, x3, [x0, #8 * SP_THREAD]
    mov sp, x2
    msr spsel, #1
    mov sp, x3
    msr spsel, #0
    each_system_register restore_one
    restore_one VECTORS, vbar_el1
    isb

    adrp x2, _arm_resume_flag           // another restart finds it in memory, not in the cache
    add x2, x2, :lo12:_arm_resume_flag
    ldr x3, =RESUME_SPENT
    ldr x4, [x2, #24]
    add x4, x4, #1
    str x3, [x2]
    str x4, [x2, #24]
    dc cvac, x2
    dsb sy

    cbz x1, 1f
    ldp x2, x3, [x1], #16
    msr fpcr, x2
    msr fpsr, x3
    vector_registers ldp
1:  pairs ldp, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29
    ldr x30, [x0, #8 * 30]
    mov w0, #0
    ret
