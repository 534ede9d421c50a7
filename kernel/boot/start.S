// Start-up code. It begins at the image's first byte, which may be at any physical address, and ends with the jump to
// the C++ code at its virtual address. It also runs when the core restarts after a power-down. While the MMU is off,
// only aligned accesses work.

#include "kernel/core/macros.inc"
#include "kernel/core/translation.h"

// The MMU of this core type may read page tables before earlier stores to them are complete. Bit 0 of s3_0_c15_c0_2
// prevents this, and must be set before the MMU is switched on.
#define CORE_WITH_EARLY_WALKS KSQ_CORE_IDENTIFICATION(2)

argument        .req x28  // value from the loader
is_restart      .req x27
to_virtual      .req x26  // offset from physical to virtual addresses of the code
data_slide      .req x25  // offset from virtual to physical addresses of the data segment
gap             .req x24  // address of the descriptor that is removed until the jump is done, see leave_gap; 0: none
left_out        .req x23  // the removed descriptor
tables          .req x22  // consecutive tables of the lowest level
tables_base     .req x21  // virtual address that the first entry of `tables` maps
top_table       .req x20
space_log2      .req x19  // size of the address space that contains the image

// Leaves the exception registers in x0 to x2 for a debugger.
.macro spin_with_fault
    mrs x0, esr_el1
    mrs x1, far_el1
    mrs x2, elr_el1
    b .
.endm

    // The image's entry point. x0 is a value from the loader. Until the MMU is on, the exception vectors are here, too.
    .section .start, "ax"
    .globl ksq_start_anywhere
ksq_start_anywhere:
    b start
    .irp slot, 0x80, 0x100, 0x180
    .org ksq_start_anywhere + \slot
    spin_with_fault
    .endr
    .org ksq_start_anywhere + 0x200
    b .

start:
    mov argument, x0
    mrs x0, CurrentEL
    cmp x0, #3 << 2
    b.ne at_el1
    mov x0, #1 << 10  // the lower exception levels are 64-bit
    msr scr_el3, x0
    mov x0, #1 << 31
    msr hcr_el2, x0
    msr cptr_el3, xzr
    ldr x0, =0x30D00800  // caches and MMU off
    msr sctlr_el1, x0
    mov x0, #0x3C5  // EL1 with its own stack pointer, all interrupts masked
    msr spsr_el3, x0
    adr x0, at_el1
    msr elr_el3, x0
    eret

at_el1:
    msr daifset, #3
    msr spsel, #1
    adr x0, ksq_start_anywhere
    msr vbar_el1, x0
    mrs x1, mpidr_el1
    tst x1, #0xFF
    b.ne .  // images run on a single core
    mov x1, #3 << 20
    msr cpacr_el1, x1
    isb
    mrs x1, sctlr_el1
    tbz x1, #2, find_image
    bic x1, x1, #1 << 2
    msr sctlr_el1, x1
    isb
    mov x0, #3  // clean and invalidate
    bl dcache_op_poc
    ic iallu
    dsb sy
    isb

find_image:
    adr x0, ksq_start_anywhere
    ldr x1, =ksq_start_anywhere
    sub to_virtual, x1, x0
    adr x2, data_load_address
    ldp w2, w3, [x2]
    orr x2, x2, x3, lsl #32
    ldr x3, =__ksq_data_start
    sub x3, x2, x3
    cmp x2, #0
    csneg data_slide, x3, to_virtual, ne

    ldr x0, =_arm_resume_flag
    ldr x1, [x0, data_slide]
    ldr x2, =KSQ_RESUME_SPENT
    cmp x1, x2
    b.eq .
    ldr x2, =KSQ_RESUME_READY
    cmp x1, x2
    cset is_restart, eq
    str x2, [x0, data_slide]

    // An image that uses both address spaces runs in the lower one. An image with a single address space runs in the
    // one that contains its link address.
    ldr x0, =__ksq_crt_mmu_ttbr_select_bitmap
    ldr space_log2, =__ksq_crt_mmu_addr_space_size_log2
    mov x1, #KSQ_LOWER_SPACE_LOG2
    cmp x0, #3
    csel space_log2, x1, space_log2, eq

    ldr tables, =__ksq_armv8_bootstrap_page
    add tables, tables, data_slide
    ldr tables_base, =ksq_start_anywhere
    and tables_base, tables_base, #-(1 << (KSQ_PAGE_SHIFT + KSQ_INDEX_BITS))
    ldr x0, =__ksq_armv8_bootstrap_pages
    sub x1, x0, #1
    add top_table, tables, x1, lsl #KSQ_PAGE_SHIFT
    cbnz is_restart, leave_gap

    mov x1, tables
    add x2, top_table, #KSQ_PAGE_SIZE
1:  stp xzr, xzr, [x1], #16
    cmp x1, x2
    b.lo 1b

    // The boot pages contain the tables of the lowest level, followed by one table for each higher level.
    sub x1, space_log2, #KSQ_PAGE_SHIFT + 1
    mov x2, #KSQ_INDEX_BITS
    udiv x1, x1, x2  // number of higher levels
    sub x0, x0, x1  // number of tables of the lowest level
    neg x2, space_log2
    lsl x3, tables_base, x2
    lsr x3, x3, x2  // offset of tables_base in its address space
    mov x4, tables
    mov x5, #KSQ_PAGE_SHIFT + KSQ_INDEX_BITS
// Links x0 consecutive tables, the first of which is at x4, to the table of the next higher level. It follows them in
// memory.
link_level:
    cbz x1, map_image
    add x6, x4, x0, lsl #KSQ_PAGE_SHIFT
    lsr x7, x3, x5
    and x7, x7, #(1 << KSQ_INDEX_BITS) - 1
    add x7, x6, x7, lsl #3
    add x4, x4, #KSQ_TABLE
1:  str x4, [x7], #8
    add x4, x4, #KSQ_PAGE_SIZE
    subs x0, x0, #1
    b.ne 1b
    mov x4, x6
    mov x0, #1
    add x5, x5, #KSQ_INDEX_BITS
    sub x1, x1, #1
    b link_level

// Maps the code that runs after the jump to virtual addresses: from the page with early_vectors on.
map_image:
    ldr x0, =early_vectors
    and x0, x0, #-KSQ_PAGE_SIZE
    ldr x1, =__ksq_text_end
    sub x2, x0, to_virtual
    add x2, x2, #KSQ_CODE_PAGE
    bl map_pages
    ldr x0, =__ksq_data_start
    ldr x1, =__ksq_data_end
    add x2, x0, data_slide
    ldr x3, =KSQ_DATA_PAGE
    orr x2, x2, x3
    bl map_pages

    // When the MMU is switched on, the core fetches its next instruction at the same address, which is now virtual.
    // This fetch must cause an exception, which leads to the right virtual address (see `jump`). If other code of the
    // image is mapped there, removes the descriptor of that page until the jump is done.
leave_gap:
    mov gap, #0
    ldr x0, =early_vectors
    and x0, x0, #-KSQ_PAGE_SIZE
    add x0, x0, #KSQ_PAGE_SIZE
    adr x1, jump
    and x1, x1, #-KSQ_PAGE_SIZE
    ldr x2, =__ksq_text_end
    cmp x1, x0
    ccmp x1, x2, #2, hs
    b.hs configure_translation
    sub x1, x1, tables_base
    lsr x1, x1, #KSQ_PAGE_SHIFT - 3
    add x2, tables, x1
    dc civac, x2  // the cache may have survived a restart, but the following accesses bypass it
    dsb sy
    ldr left_out, [x2]
    str xzr, [x2]
    ldr gap, =__ksq_armv8_bootstrap_page
    add gap, gap, x1

configure_translation:
    ldr x0, =KSQ_TRANSLATION_CONTROL
    mrs x1, id_aa64mmfr0_el1
    bfi x0, x1, #32, #3  // size of physical addresses
    neg x1, space_log2
    and x1, x1, #63
    tbnz tables_base, #63, upper_space
    orr x0, x0, #KSQ_NO_UPPER_WALKS
    orr x0, x0, x1
    msr ttbr0_el1, top_table
    b 1f
upper_space:
    orr x0, x0, #KSQ_NO_LOWER_WALKS
    orr x0, x0, x1, lsl #16
    msr ttbr1_el1, top_table
1:  msr tcr_el1, x0
    ldr x0, =KSQ_MEMORY_ATTRIBUTES
    msr mair_el1, x0
    msr pan, #0
    identify_core 0
    ldr w1, =CORE_WITH_EARLY_WALKS
    cmp w0, w1
    b.ne 2f
    mrs x0, s3_0_c15_c0_2
    orr x0, x0, #1
    msr s3_0_c15_c0_2, x0
2:  adr x0, early_vectors
    add x0, x0, to_virtual
    msr vbar_el1, x0
    tlbi vmalle1
    dsb sy
    isb
    mrs x0, sctlr_el1
    ldr x1, =KSQ_SYSTEM_CONTROL
    orr x0, x0, x1
    bic x0, x0, #1 << 1  // no alignment checks
    b jump

// Writes the descriptors of the pages from x0 to x1. x2 is the first descriptor.
map_pages:
    sub x3, x0, tables_base
    lsr x3, x3, #KSQ_PAGE_SHIFT - 3
    add x3, tables, x3
1:  str x2, [x3], #8
    add x2, x2, #KSQ_PAGE_SIZE
    add x0, x0, #KSQ_PAGE_SIZE
    cmp x0, x1
    b.lo 1b
    ret

    .ltorg

    // The jump from physical to virtual addresses. The first instruction switches the MMU on. The next instruction
    // fetch then causes an exception, since its address is not mapped, and the core continues at the exception vectors,
    // which have virtual addresses.
    //
    // Special case: if the image's physical addresses are one page higher than its virtual ones, the address of the
    // next instruction is mapped, namely to the unused end of the page with early_vectors. The zeros there are an
    // invalid instruction, which causes the same exception.
    .org ksq_start_anywhere + 0xF00
jump:
    msr sctlr_el1, x0
    isb
    udf #0

    .org ksq_start_anywhere + 0x1000
early_vectors:
    .irp slot, 0, 0x80, 0x100, 0x180
    .org early_vectors + \slot
    spin_with_fault
    .endr

    .org early_vectors + 0x200
    b at_virtual_address

    .globl _UUID  // the image's information record, see kernel/protocol/image_information.h
_UUID:
    .ascii "uuid"
    .4byte 4, __ksq_version_string_low, KSQ_client_version_string_low
    .fill 16, 1, 0  // make_image writes the UUID
    .4byte __ksq_patchbay_start_low, __ksq_patchbay_size
    .8byte 0, __ksq_data_start
data_load_address:
    .8byte 0, __ksq_version_string, KSQ_client_version_string

at_virtual_address:
    msr spsel, #0  // selects SP_EL0, so that later faults do not use vector 0x200, which leads here
    cbz gap, 1f
    str left_out, [gap]
    dsb sy
    isb
1:  b go_on

    .irp slot, 0x280, 0x300, 0x380, 0x400, 0x480, 0x500, 0x580, 0x600, 0x680, 0x700, 0x780
    .org early_vectors + \slot
    spin_with_fault
    .endr
    .org ksq_start_anywhere + 0x1800  // the kernel's vectors follow, which must be aligned to 2 KB

    .text
go_on:
    cbz is_restart, first_start
    adrp x0, _arm_resume_address
    ldr x0, [x0, :lo12:_arm_resume_address]
    cbz x0, .
    br x0

first_start:
    ldr x0, =__ksq_init_stack
    ldr x1, =__ksq_crt_init_stack_len
    add sp, x0, x1
    ldr x29, =0x7777777777777700  // marks the end of call chains
    mov x0, data_slide
    sub x1, top_table, data_slide
    ldr x2, =__ksq_armv8_bootstrap_page
    ldr x3, =__ksq_armv8_bootstrap_pages
    lsl x3, x3, #KSQ_PAGE_SHIFT
    ldr x4, =ksq_start_anywhere
    mov x5, argument
    mov x6, #0
    b _ksq_arm_start_bootstrap_area
    .ltorg
