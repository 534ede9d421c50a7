// The GPU's registers. The host's command streams write most of them; this file defines those that several modules of
// the firmware use. Registers of a single data master are defined in its folder.
#pragma once
#include "gpu/protocol/configuration.h"
#include "gpu/threads/recovery_state.h"
#include "kernel/devices/window.h"
#include "kernel/time/timer.h"

extern RegisterWindow kpqGpu;

void kpqMapWindows();  // maps all register windows that the host's configuration contains
// Returns a window other than the GPU's own; its base is 0 if it does not exist.
RegisterWindow gpu_register_window(GpuRegisterWindowIndex index);

// Masks of GpuInterrupts.
constexpr u32 kHandledInterruptsMask = 0x6733'3071, kVariant2InterruptsMask = 0x8000'0000;
using InterruptEnable = WordRegister<0x10A00, u64>;
using InterruptStatus = WordRegister<0x10A08>;
using InterruptClear = WordRegister<0x10A10>;

// Selects the instance whose registers are accessible. kAllInstancesSelector writes to all instances at once.
using VertexInstanceSelect = WordRegister<0x100E8>;
using PixelInstanceSelect = WordRegister<0x100E0>;
constexpr u32 kAllInstancesSelector = 0x100;

// Identifies the page tables that work uses. The identifier is split into two fields.
union WorkContext {
  u32 word = 0;
  Field32<0, 5> low;
  Field32<8, 31> high;
  Field32<8, 13> translation_context;  // translation context: the lowest bits of `high`
};

// Reads a register of a single instance or unit. The selector contains the register, the instance and the unit.
inline u64 read_selected_register(u64 selector) {
  write(kpqGpu, WordRegister<0x1EC00, u64>{selector});
  return read<WordRegister<0x1EC08, u64>>(kpqGpu).word;
}

// A request to the GPU to write its data to memory. flush_gpu() also waits until that is done.
union GpuFlush {
  u32 word = 0;
  Field32<0, 16> kind;
  Field32<17, 22> target_sequence;  // the low bits of GpuWorkTarget::sequence
  Field32<24, 31> translation_context;
};
void flush_gpu(GpuFlush request);

// Returns a GPU counter that is always running.
u64 read_gpu_cycles();

// Waits until the condition is true. Returns false if the time has expired, or if a recovery has begun, since the GPU
// may never answer then.
constexpr u64 kNoLimit = ~u64{0};
template <typename Condition>
bool poll(Condition is_done, u64 microseconds = kNoLimit) {
  if (is_done()) return true;
  const u64 start = _ksq_timebase_now();
  const u64 timeout = microseconds == kNoLimit ? kNoLimit : _ksq_timer_us_to_ticks(microseconds);
  while (!kpqRecoveryFlag) {
    const bool is_last = _ksq_timebase_now() - start >= timeout;
    if (is_done()) return true;
    if (is_last) return false;
  }
  return false;
}

// Keeps the GPU awake while it has to answer a request, which it could otherwise miss.
class GpuAwakeHold {
 public:
  GpuAwakeHold() { set(1); }
  ~GpuAwakeHold() { set(0); }
  GpuAwakeHold(const GpuAwakeHold&) = delete;

 private:
  static void set(u64 on);
};
template <typename Condition>
void wait_for_handshake(Condition is_done, u64 microseconds) {
  if (poll(is_done, microseconds)) return;
  const GpuAwakeHold guard;
  poll(is_done);
}
