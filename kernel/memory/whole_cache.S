// Maintenance of the complete data cache. It does not access memory, so that it cannot fill cache lines meanwhile. The
// start-up code calls it before there is a stack.

.macro operate_on_sets operation  // x10 + 1 operations, from operand x9 downwards
1:  dc \operation, x9
    sub x9, x9, x12
    subs x10, x10, #1
    b.hs 1b
.endm

    .section .text.dcache_op_poc, "ax"
    .globl dcache_op_poc
dcache_op_poc:  // x0: 1 clean, 2 invalidate, 3 both; by set and way up to the point of coherency
    dsb sy
    mrs x1, clidr_el1
    ubfx x2, x1, #24, #3  // level of coherency
    cmp x2, #2
    b.ne 1f
    tst x1, #7 << 3  // cache type of the second level; 0: there is no such cache, so one level is enough
    b.ne 1f
    mov x2, #1
1:  lsl x2, x2, #1  // levels in the format of the selection register
    mov x3, #0

next_level:
    cmp x3, x2
    b.hs done
    add x4, x3, x3, lsr #1
    lsr x4, x1, x4
    and x4, x4, #7
    cmp x4, #2
    b.lo level_done  // no data cache at this level
    mrs x13, daif
    msr daifset, #15  // an interrupt handler with the same operation would select another level
    msr csselr_el1, x3
    isb
    mrs x4, ccsidr_el1
    msr daif, x13
    and x5, x4, #7
    add x5, x5, #4  // log2 of the line size: position of the set in the operand
    ubfx x6, x4, #3, #10  // last way
    clz w8, w6  // position of the way in the operand
    ubfx x7, x4, #13, #15  // last set
    lsl x4, x7, x5
    orr x4, x4, x3
    mov x12, #1
    lsl x12, x12, x5

next_way:
    lsl x9, x6, x8
    orr x9, x9, x4
    mov x10, x7
    cmp w0, #2
    b.eq invalidate
    b.hi clean_and_invalidate
    operate_on_sets csw
    b way_done
invalidate:
    operate_on_sets isw
    b way_done
clean_and_invalidate:
    operate_on_sets cisw
way_done:
    subs x6, x6, #1
    b.hs next_way
level_done:
    add x3, x3, #2
    b next_level
done:
    msr csselr_el1, xzr
    dsb sy
    isb
    ret
