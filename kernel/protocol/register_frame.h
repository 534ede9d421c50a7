// The registers of a thread or of an exception. A thread's saved context, the frame that an exception handler
// gets and the register section of the crash log are all this record.
#pragma once
#include "common/types.h"

struct [[gnu::packed, gnu::aligned(4)]] _ksq_thread_context {
  u64 x[31];
  u64 sp;
  u64 pc;
  u64 status;  // saved program status
  u64 access;  // floating-point access control
  u64 fpsr, fpcr;
  u64 q[32][2];
  u64 fault_address;
  u64 fault_physical;  // all ones when the fault address is not mapped
  u32 syndrome;
};
static_assert(sizeof(_ksq_thread_context) == 828);

// A frame pointer of this value, in all but the lowest byte, ends a call chain.
constexpr u64 kEndOfCallChain = 0x7777777777777700;

// The last entry of a list of call sites whose walk ended early.
enum CallChainCut : u32 {
  kChainTooLong = 0xFFFF'FF01,
  kChainHasNullFrame = 0xFFFF'FF02,
  kChainHasBadFrame = 0xFFFF'FF03,    // it does not lie in readable memory
  kChainReturnsToData = 0xFFFF'FF04,  // the entry before is no code address
};
