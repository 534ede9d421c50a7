#include "neural/framework/reports/time_code.h"

#include "neural/framework/platform/devices.h"

namespace {
union TimerFrequency {
  static constexpr u32 offset = 0x20;
  u32 word = 0;
};
union TimeCodeLow {
  static constexpr u32 offset = 0x10000;
  u32 word = 0;
};
union TimeCodeHigh {
  static constexpr u32 offset = 0x10004;
  u32 word = 0;
};

Registers timer_registers() {
  static const Registers registers = map_registers(neural_timer_registers);
  return registers;
}
}  // namespace

// Repeats the reading if the low word has overflowed between the two accesses.
u64 IspTimeCodeGet() {
  const Registers registers = timer_registers();
  for (u32 high = read<TimeCodeHigh>(registers).word;;) {
    const u32 low = read<TimeCodeLow>(registers).word, now = read<TimeCodeHigh>(registers).word;
    if (now == high) return u64{high} << 32 | low;
    high = now;
  }
}

u32 IspTimestampFrequency() { return read<TimerFrequency>(timer_registers()).word; }

u32 ClockToMicroSecondConvert(u32 ticks) {
  const u32 frequency = IspTimestampFrequency();
  return frequency ? ticks / frequency : 0;
}
