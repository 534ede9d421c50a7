// Registers of a thread or of an exception. This record is used for the saved context of threads, the frame of
// exception handlers, and the register section of the crash log.
#pragma once
#include "common/types.h"

struct [[gnu::packed, gnu::aligned(4)]] _ksq_thread_context {
  u64 x[31];
  u64 sp;
  u64 pc;
  u64 status;  // saved program status register
  u64 access;  // value of the register that controls access to floating-point instructions
  u64 fpsr, fpcr;
  u64 q[32][2];
  u64 fault_address;
  u64 fault_physical;  // all bits set if the fault address is not mapped
  u32 syndrome;
};
static_assert(sizeof(_ksq_thread_context) == 828);

// A frame pointer with this value, except for the lowest byte, ends a call chain.
constexpr u64 kEndOfCallChain = 0x7777777777777700;

// The last entry of an incomplete call chain.
enum CallChainError : u32 {
  kChainTooLong = 0xFFFF'FF01,
  kChainHasNullFrame = 0xFFFF'FF02,
  kChainHasBadFrame = 0xFFFF'FF03,    // the frame pointer is not in readable memory
  kChainReturnsToData = 0xFFFF'FF04,  // the previous entry is not a code address
};
