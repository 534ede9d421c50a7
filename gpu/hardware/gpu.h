// The GPU's registers. The host's streams write most of them; here are those that the firmware knows itself.
#pragma once
#include "kernel/devices/window.h"

extern RegisterWindow kpqGpu;

void kpqMapWindows();  // all that the host's configuration names

template <u32 at, typename Word = u32>
struct GpuRegister {
  static constexpr u32 offset = at;
  Word word = 0;
};

// Interrupts, for the first instance of each data master; the others follow bit by bit.
constexpr u32 kComputeDone = 1 << 0, kPixelDone = 1 << 4, kVertexDone = 1 << 12;
constexpr u32 kHandledInterrupts = 0x6733'3071, kHandledByVariant2 = 0x8000'0000;
using InterruptEnable = GpuRegister<0x10A00>;
using InterruptStatus = GpuRegister<0x10A08>;
using InterruptClear = GpuRegister<0x10A10>;

// Which page tables work uses. The number is in two parts.
union WorkContext {
  u32 word = 0;
  Field32<0, 5> low;
  Field32<8, 31> high;
};
struct ComputeContext : GpuRegister<0x10200> {};
using ComputeKick = GpuRegister<0x10180>;
