// The registers of this coprocessor's shims.
#pragma once
#include "dmashim/protocol.h"
#include "kernel/drivers/peripherals/shim_registers.h"

constexpr u64 kInterruptGroupOffset = 0xFD100, kAlwaysOnInterruptGroupOffset = 0xFD200;
constexpr u64 interrupt_group_of(u32 shim) {
  return is_always_on(shim) ? kAlwaysOnInterruptGroupOffset : kInterruptGroupOffset;
}

using AxiErrorStatus = WordRegister<0xFC004>;
using AxiWriteAddress = WordRegister<0xFC008>;
using AxiWriteId = WordRegister<0xFC00C>;
using AxiReadAddress = WordRegister<0xFC010>;
using AxiReadId = WordRegister<0xFC014>;

constexpr u64 kShimRegistersEnd = kAlwaysOnInterruptGroupOffset + 0xA0;
