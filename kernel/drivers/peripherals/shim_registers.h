// Registers of a DMA shim, 32 bits each.
#pragma once
#include "kernel/devices/window.h"

// Each channel has a part of the window. For each direction (receive, transmit) it contains the peripheral's transfer
// settings, a block of registers, and the data window.
constexpr u64 kChannelSize = 0x4000;
constexpr u64 kChannelTransferOffset[] = {0x800, 0}, kChannelRegistersOffset[] = {0x1800, 0x1000},
              kChannelDataOffset[] = {0x3000, 0x2000};

union PeripheralTransfer {  // the fields contain exponents of 2
  static constexpr u64 offset = 0;
  u32 word = 0;
  Field32<0, 1> width;  // bytes per unit
  Field32<4, 5> burst;  // units per burst
};

using PeripheralAddressLow = WordRegister<0x00>;
using PeripheralAddressHigh = WordRegister<0x04>;
union FifoAllocation {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Field32<0, 15> start;  // this and the size are in words of FIFO memory
  Field32<16, 31> size;
};
constexpr u32 kMaxFifoMemorySize = 4 << 16;
using ServiceThreshold = WordRegister<0x0C>;  // level at which the channel requests service
using ChannelEnable = WordRegister<0x10>;
using InterruptEnable = WordRegister<0x14>;
union FifoLevel {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Field32<0, 14> bytes;  // waiting bytes (receive) or free bytes (transmit)
};

constexpr u32 kMaxFifoSize = decltype(FifoLevel::bytes)::mask & ~3u;

// The interrupt registers have a bit for each channel. The word for transmit channels is followed by the one for
// receive channels.
constexpr u64 kInterruptWordOffset[] = {4, 0};  // offset of the word for each direction

using PendingInterruptClear = WordRegister<0x00>;
using RawStatus = WordRegister<0x08>;    // raw interrupt status when read
using ChannelMask = WordRegister<0x08>;  // masks channels when written
using ChannelUnmask = WordRegister<0x10>;
using ServiceRequestStatus = WordRegister<0x18>;
using InterruptMaskState = WordRegister<0x40>;
using MaskedStatusClear = WordRegister<0x48>;
// The channels that caused the interrupt DmaShim::Lines::unavailable. It reports an error, so its handler stops the
// image.
using MaskedStatus = WordRegister<0x58>;
using ErrorClear = WordRegister<0x80>;  // clears TimeoutStatus and MaskedStatus
using TimeoutClear = WordRegister<0x88>;
using TimeoutStatus = WordRegister<0x98>;  // the peripheral has stopped sending or accepting data
