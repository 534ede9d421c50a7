// The kernel's exception vectors. Threads use the thread stack pointer, and their registers are saved in the current
// thread's frame, whose address is in TPIDRRO_EL0. Handlers use the interrupt stack, which also contains their frames.

#include "kernel/core/macros.inc"

#define FRAME_SP 248  // offsets of the fields of a register frame, see kernel/protocol/register_frame.h
#define FRAME_PC 256
#define FRAME_STATUS 264
#define FRAME_ACCESS 272
#define FRAME_FPSR 280
#define FRAME_FPCR 288
#define FRAME_Q 296
#define FRAME_SIZE 832  // size of a ThreadFrame, see kernel/core/context.h

// Number of the status bit that tells how a thread was suspended. An exception saves the status of EL1, in which the
// bit is set. If the thread has called the scheduler by itself, the saved status only contains the interrupt masks, and
// the bit is 0.
#define STATUS_THREAD_BIT 2
#define SUPERVISOR_CALL 0x15

// Saves the registers that a called function may change. x0 is the frame; the original x0 is in TPIDR_EL1.
.macro save_scratch
    pairs stp, x0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 29, 30
    mrs x1, tpidr_el1
    mrs x2, elr_el1
    mrs x3, spsr_el1
    mrs x4, fpsr
    mrs x5, fpcr
    str x1, [x0]
    stp x2, x3, [x0, #FRAME_PC]
    stp x4, x5, [x0, #FRAME_FPSR]
    add x1, x0, #FRAME_Q
    vector_registers st1
.endm
.macro restore_status
    ldp x2, x3, [x0, #FRAME_PC]
    ldp x4, x5, [x0, #FRAME_FPSR]
    msr elr_el1, x2
    msr spsr_el1, x3
    msr fpsr, x4
    msr fpcr, x5
.endm
.macro restore_scratch
    add x1, x0, #FRAME_Q
    vector_registers ld1
    pairs ldp, x0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 29, 30
    ldr x0, [x0]
.endm

// Saves the registers that functions preserve.
.macro save_rest frame, stack_pointer
    pairs stp, \frame, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28
    str \stack_pointer, [\frame, #FRAME_SP]
.endm
.macro restore_rest
    pairs ldp, x0, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28
.endm

// Saves CPACR_EL1, which an exception handler may change. Interrupts and thread switches do not save this register,
// since all threads use the same value.
.macro save_access
    mrs x1, cpacr_el1
    str x1, [x0, #FRAME_ACCESS]
.endm
.macro restore_access frame
    ldr x1, [\frame, #FRAME_ACCESS]
    msr cpacr_el1, x1
.endm

.macro save_thread_rest frame
    mrs x1, sp_el0
    save_rest \frame, x1
.endm
.macro restore_thread_rest
    ldr x1, [x0, #FRAME_SP]
    msr sp_el0, x1
    restore_rest
.endm

// Restores a thread that has switched voluntarily. Its stack pointer is only loaded into the given register.
.macro restore_preserved stack_pointer
    add x1, x0, #FRAME_Q + 16 * 8
    preserved_vector_registers ld1
    ldr x3, [x0, #FRAME_FPCR]
    msr fpcr, x3
    pairs ldp, x0, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30
    ldr \stack_pointer, [x0, #FRAME_SP]
.endm

.macro current_frame
    msr tpidr_el1, x0
    mrs x0, tpidrro_el0
.endm

// Stops the core if the interrupt stack has overflowed, before the memory below it is overwritten.
.macro check_interrupt_stack
    msr tpidr_el1, x0
    address x0, __ksq_irq_stack + FRAME_SIZE
    sub x0, sp, x0
    tbnz x0, #63, .
    address x0, __ksq_crt_irq_stack_top
    sub x0, sp, x0
    sub x0, x0, #1
    tbz x0, #63, .
.endm

    .section .vectors, "ax"
    .balign 2048
    .globl _ksq_arch_vectors
_ksq_arch_vectors:
    b thread_exception
    .org _ksq_arch_vectors + 0x80
    b thread_interrupt
    .org _ksq_arch_vectors + 0x100
    b thread_fast_interrupt
    .org _ksq_arch_vectors + 0x180
    check_interrupt_stack
    mrs x0, tpidr_el1
    b thread_exception

    .org _ksq_arch_vectors + 0x200
    b handler_exception
    .irp slot, 0x280, 0x300  // never used, since handlers run with interrupts masked
    .org _ksq_arch_vectors + \slot
    mrs x0, esr_el1
    mrs x1, far_el1
    mrs x2, elr_el1
    b .
    .endr
    .org _ksq_arch_vectors + 0x380
    b handler_exception
    .org _ksq_arch_vectors + 0x800  // there are no lower exception levels

    .text
thread_exception:
    current_frame
    save_scratch
    save_thread_rest x0
    save_access
    mrs x1, esr_el1
    lsr w1, w1, #26
    cmp w1, #SUPERVISOR_CALL
    b.eq 1f
    bl _ksq_arch_exception
    mrs x2, tpidrro_el0
    restore_access x2
    b 2f
1:  bl _ksq_arch_svc_handler
2:  cbnz x0, resume_other
    mrs x0, tpidrro_el0
    b resume_thread

thread_interrupt:
    current_frame
    save_scratch
    adrp x1, __ksq_arch_interrupted_pc
    str x2, [x1, :lo12:__ksq_arch_interrupted_pc]
    bl _ksq_arch_interrupt
    cbz x0, 1f
    mrs x2, tpidrro_el0  // another thread will run: saves the registers that save_scratch has left out
    save_thread_rest x2

resume_other:  // argument: frame of the thread to resume
    msr tpidrro_el0, x0
    ldr x2, [x0, #FRAME_STATUS]
    tbz w2, #STATUS_THREAD_BIT, resume_behind_call
resume_thread:
    restore_thread_rest
resume_interrupted:
    restore_status
    restore_scratch
    eret
1:  mrs x0, tpidrro_el0
    b resume_interrupted

resume_behind_call:  // returns from _ksq_arch_switch_to with the interrupt masks in x2
    restore_preserved x1
    msr sp_el0, x1
    orr x2, x2, #1 << STATUS_THREAD_BIT
    msr spsr_el1, x2
    msr elr_el1, x30
    eret

    .globl _ksq_arch_switch_to
_ksq_arch_switch_to:  // arguments: frame of the next thread, interrupt masks for the caller when it resumes
    mrs x2, tpidrro_el0
    msr tpidrro_el0, x0
    pairs stp, x2, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30
    mov x3, sp
    mrs x5, fpcr
    stp x3, x30, [x2, #FRAME_SP]
    str x1, [x2, #FRAME_STATUS]
    str x5, [x2, #FRAME_FPCR]
    add x1, x2, #FRAME_Q + 16 * 8
    preserved_vector_registers st1
    ldr x2, [x0, #FRAME_STATUS]
    tbnz w2, #STATUS_THREAD_BIT, 1f
    restore_preserved x1
    mov sp, x1
    msr daif, x2
    ret
1:  msr daifset, #15  // no interrupt may disturb the exception return that resumes the next thread
    msr spsel, #1
    b resume_thread

    .globl _ksq_arch_take_interrupt
_ksq_arch_take_interrupt:  // argument: interrupt masks to set before this function returns
    mrs x1, isr_el1
    tbz w1, #7, 1f
    stp x29, x30, [sp, #-32]!
    str x0, [sp, #16]
    mov x29, sp
    adrp x1, __ksq_arch_interrupted_pc
    str x30, [x1, :lo12:__ksq_arch_interrupted_pc]
    msr spsel, #1
    bl _ksq_arch_interrupt
    msr spsel, #0
    ldr x1, [sp, #16]
    ldp x29, x30, [sp], #32
    cbnz x0, _ksq_arch_switch_to
    mov x0, x1
1:  msr daif, x0
    ret

thread_fast_interrupt:  // the thread may be switching, so its frame must not be changed
    msr tpidr_el1, x0
    sub sp, sp, #FRAME_SIZE
    mov x0, sp
    save_scratch
    bl _ksq_arch_fast_interrupt
    b resume_handler

handler_exception:
    check_interrupt_stack
    sub sp, sp, #FRAME_SIZE
    mov x0, sp
    save_scratch
    add x1, sp, #FRAME_SIZE
    save_rest x0, x1
    save_access
    mrs x1, esr_el1
    lsr w1, w1, #26
    bl _ksq_arch_exception
    mov x0, sp
    restore_access x0
    restore_rest
resume_handler:  // resumes the handler, or the thread that a fast interrupt has interrupted
    mov x0, sp
    restore_status
    restore_scratch
    add sp, sp, #FRAME_SIZE
    eret

    .globl _ksq_arch_call_on_handler_stack
_ksq_arch_call_on_handler_stack:  // arguments: function, and its argument
    stp x29, x30, [sp, #-32]!
    stp x19, x20, [sp, #16]
    mov x29, sp
    mrs x19, daif
    mrs x20, spsel
    msr daifset, #3
    msr spsel, #1
    mov x2, x0
    mov x0, x1
    blr x2
    msr spsel, x20
    msr daif, x19
    ldp x19, x20, [sp, #16]
    ldp x29, x30, [sp], #32
    ret
