// The registers of a shim, 32 bits each.
#pragma once
#include "dmashim/protocol.h"
#include "kernel/devices/window.h"

template <u64 at>
union ShimRegister {
  static constexpr u64 offset = at;
  u32 word = 0;
};

// Every channel has a part of the window, and in it, for each direction (receive, transmit), a block of registers and a
// place through which data passes.
constexpr u64 kChannelSize = 0x4000;
constexpr u64 kRegistersInChannel[] = {0x1800, 0x1000}, kDataInChannel[] = {0x3000, 0x2000};

using PeripheralLow = ShimRegister<0x00>;
using PeripheralHigh = ShimRegister<0x04>;
union FifoPlacement {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Field32<0, 15> start;  // both in words of FIFO memory
  Field32<16, 31> size;
};
constexpr u32 kMostFifoMemory = 4 << 16;
using Threshold = ShimRegister<0x0C>;  // service is asked for at this level
using ChannelEnable = ShimRegister<0x10>;
using InterruptEnable = ShimRegister<0x14>;
union FifoLevel {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Field32<0, 14> bytes;  // waiting ones (receive) or free ones (transmit)
};

constexpr u32 kLargestFifo = decltype(FifoLevel::bytes)::mask & ~3u;

// Interrupt groups have a bit for each channel of the shim; receive in the next word behind transmit.
constexpr u64 kInterruptGroup = 0xFD100, kAlwaysOnInterruptGroup = 0xFD200;
constexpr u64 group_of(u32 shim) { return is_always_on(shim) ? kAlwaysOnInterruptGroup : kInterruptGroup; }
constexpr u64 kInterruptWord[] = {4, 0};  // by direction

using PendingClear = ShimRegister<0x00>;
using RawStatus = ShimRegister<0x08>;    // when read
using ChannelMask = ShimRegister<0x08>;  // when written
using ChannelUnmask = ShimRegister<0x10>;
using ServiceStatus = ShimRegister<0x18>;
using MaskState = ShimRegister<0x40>;
using MaskedStatus = ShimRegister<0x58>;
using ErrorClear = ShimRegister<0x80>;
using TimeoutStatus = ShimRegister<0x98>;

using AxiErrorStatus = ShimRegister<0xFC004>;
using AxiWriteAddress = ShimRegister<0xFC008>;
using AxiWriteId = ShimRegister<0xFC00C>;
using AxiReadAddress = ShimRegister<0xFC010>;
using AxiReadId = ShimRegister<0xFC014>;

constexpr u64 kShimRegistersEnd = kAlwaysOnInterruptGroup + 0xA0;
