// The GPU's registers. The host's streams write most of them; here are those that the firmware knows itself and that
// more than one module needs. Those of a single data master stand in its folder.
#pragma once
#include "gpu/protocol/configuration.h"
#include "gpu/threads/recovery_state.h"
#include "kernel/devices/window.h"
#include "kernel/time/timer.h"

extern RegisterWindow kpqGpu;

void kpqMapWindows();                             // all that the host's configuration names
RegisterWindow gpu_window(GpuWindowIndex index);  // those around the GPU; base 0: there is none

// Interrupts, for the first instance of each data master; the others follow bit by bit.
enum GpuInterrupt : u32 {
  kComputeDone = 1 << 0,
  kPixelDone = 1 << 4,
  kVertexDone = 1 << 12,
  kVertexPaused = 1 << 16,
  kVertexOutOfMemory = 1 << 20,
  kPixelStopped = 1 << 24,
  kPageFault = 1 << 30,
};
constexpr u32 kHandledInterrupts = 0x6733'3071, kHandledByVariant2 = 0x8000'0000;
using InterruptEnable = WordRegister<0x10A00>;
using InterruptStatus = WordRegister<0x10A08>;
using InterruptClear = WordRegister<0x10A10>;

// The instance whose registers the GPU shows, or all together for writing.
using VertexSelect = WordRegister<0x100E8>;
using PixelSelect = WordRegister<0x100E0>;
constexpr u32 kSelectAll = 0x100;

// Which page tables work uses. The number is in two parts.
union WorkContext {
  u32 word = 0;
  Field32<0, 5> low;
  Field32<8, 31> high;
  Field32<8, 13> translation_context;  // of `high`
};

// Registers of a single instance or unit are read through a port: the selector says which one, and of whom.
inline u64 read_selected(u64 selector) {
  write(kpqGpu, WordRegister<0x1EC00, u64>{selector});
  return read<WordRegister<0x1EC08, u64>>(kpqGpu).word;
}

// Asks the GPU to write its data to memory, and waits until it has.
union GpuFlush {
  u32 word = 0;
  Field32<0, 16> kind;
  Field32<17, 22> target_sequence;  // its low bits
  Field32<24, 31> translation_context;
};
void flush_gpu(GpuFlush request);

// A counter that never stands still.
u64 read_gpu_counter();

// Waits until something is done. False: the time is over, or a recovery has begun and nobody will answer any more.
constexpr u64 kNoLimit = ~u64{0};
template <typename Condition>
bool poll(Condition is_done, u64 microseconds = kNoLimit) {
  if (is_done()) return true;
  const u64 start = _ksq_timebase_now();
  const u64 patience = microseconds == kNoLimit ? kNoLimit : _ksq_timer_us_to_ticks(microseconds);
  while (!kpqRecoveryFlag) {
    const bool is_last = _ksq_timebase_now() - start >= patience;
    if (is_done()) return true;
    if (is_last) return false;
  }
  return false;
}

// The GPU may sleep through a request: then it is kept awake until it has answered.
class GpuKeptAwake {
 public:
  GpuKeptAwake() { set(1); }
  ~GpuKeptAwake() { set(0); }
  GpuKeptAwake(const GpuKeptAwake&) = delete;

 private:
  static void set(u64 on);
};
template <typename Condition>
void force_handshake(Condition is_done, u64 microseconds) {
  if (poll(is_done, microseconds)) return;
  const GpuKeptAwake guard;
  poll(is_done);
}
